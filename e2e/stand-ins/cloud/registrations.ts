// Work that a person approved to run in the cloud.
import {
  ApproveRegistrationRequest,
  PauseRegistrationRequest,
  RegistrationList,
  RegistrationReceipt,
  type Registration,
} from '@corvelane/protocol/model/cloud/cloud-registrations';
import { CommandRequest } from '@corvelane/protocol/model/cloud/cloud-resources';
import { openLive, openWorkspace } from './access.ts';
import { change, schedule, takenOver, type Approval } from './approvals.ts';
import { fire } from './occurrences.ts';
import { checkFunding } from './provider-keys.ts';
import { refuse } from './refusal.ts';
import { route, type Call, type Route } from './route.ts';
import { keptFor, type Cloud, type Workspace } from './state.ts';
import { receipt } from './workspaces.ts';

export function registrationRoutes(cloud: Cloud): Route[] {
  /** A command on one registration, which ends in what it changes. */
  const command = <Body extends typeof CommandRequest>(
    address: string,
    body: Body,
    act: (approval: Approval, call: Call<CommandRequest>, workspace: Workspace) => Partial<Registration>,
  ): Route =>
    route(address, { body, answer: RegistrationReceipt }, (call) => {
      const { params, person } = call;
      const workspace = openWorkspace(cloud, person, params['id'], 'editor');
      const approval =
        workspace.approvals.find((each) => each.person === person && each.registration.id === params['registration']) ??
        refuse('not_found');
      // Ended is final: no command gets past this, not even a second removal. Approving the
      // subject again creates a new registration with its own id.
      if (approval.registration.status === 'ended') refuse('registration_inactive');
      // act runs first, as an argument, so when it refuses, change is not called. The answer reads
      // the registration afterwards and so shows what the command made of it.
      const sequence = change(cloud, workspace, approval, act(approval, call, workspace));
      return { ...receipt(workspace, call.body, sequence), registration: approval.registration };
    });
  const at = '/api/workspaces/:id/registrations';

  return [
    route(`GET ${at}`, { answer: RegistrationList }, ({ params, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      const mine = workspace.approvals.filter((approval) => approval.person === person);
      for (const approval of mine) {
        const { leaseUntil } = approval.registration;
        // Reading the list can change it: a lease that has run out is dealt with before the answer
        // is built. Removed registrations have no lease and are passed over.
        if (leaseUntil && cloud.clock.isPast(leaseUntil)) change(cloud, workspace, approval, takenOver(cloud));
      }
      // Gives 0 for ended and 1 for the rest, so the ascending sort puts ended ones first. The
      // sort is stable: approved, ended, paused becomes ended, approved, paused.
      const isOver = ({ status }: Registration): number => Number(status !== 'ended');
      // Those that ended come first, for readers that take the first one of a subject.
      return {
        registrations: mine.map(({ registration }) => registration).toSorted((a, b) => isOver(a) - isOver(b)),
      };
    }),

    route(
      `PUT ${at}`,
      { body: ApproveRegistrationRequest, answer: RegistrationReceipt },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id'], 'editor');
        const { kind, resourceId, subjectId, timezone, scope, funding, provider, connectorIds } = body;
        // Called for what it refuses, its result is not used. The checks from here on come before
        // the first write, so a refused approval leaves an earlier one as it was.
        openLive(cloud, person, resourceId, 'editor');
        const key = checkFunding(cloud, person, { provider });
        const { connections } = keptFor(cloud, person);
        // Connectors that are unknown or removed are dropped without a word. One that needs
        // reconnecting refuses the whole approval, and its id goes out as the message.
        const bound = connectorIds.filter((id) => connections.get(id)?.isRemoved === false);
        const broken = bound.find((id) => connections.get(id)?.needsReconnect);
        if (broken) refuse('connection_needs_reconnect', broken);
        const now = cloud.clock.instant();
        // Used for a first approval and a renewed one alike. Setting the status and clearing the
        // pause fields is what lifts a pause when the person approves again.
        const terms = {
          kind,
          resourceId,
          subjectId,
          timezone,
          scope,
          funding,
          provider: provider ?? null,
          providerKeyRevision: key?.revision ?? null,
          approvedAt: now,
          status: 'approved' as const,
          pauseReason: null,
          pausedConnectorId: null,
          ...schedule(cloud, workspace, subjectId),
        };
        // Keeps one registration that has not ended for each person and subject. A renewed
        // approval finds it here and keeps its id.
        const there = workspace.approvals.find(
          (each) =>
            each.person === person && each.registration.subjectId === subjectId && each.registration.status !== 'ended',
        );
        const approval = there ?? {
          person,
          connectorIds: bound,
          registration: { ...terms, id: crypto.randomUUID(), workspaceId: workspace.id, revision: 0, updatedAt: now },
        };
        // A new approval joins the list before change runs on it, so both cases take the same path
        // and get their sequence from there.
        if (!there) workspace.approvals.push(approval);
        approval.connectorIds = bound;
        const sequence = change(cloud, workspace, approval, terms);
        return { ...receipt(workspace, body, sequence), registration: approval.registration };
      },
    ),

    command(`POST ${at}/:registration/acknowledge`, CommandRequest, () => takenOver(cloud)),
    command(`POST ${at}/:registration/fire`, CommandRequest, ({ registration, person }, _call, workspace) => {
      // Ended registrations were refused in command already, so paused is what remains to be
      // turned down.
      if (registration.status === 'paused') refuse('registration_inactive');
      fire(cloud, workspace, person, registration);
      // Firing alters none of the terms, but change still runs and supplies the sequence for the
      // receipt.
      return {};
    }),
    command(`POST ${at}/:registration/pause`, PauseRegistrationRequest, (_approval, { body }) => ({
      status: 'paused',
      pauseReason: PauseRegistrationRequest.parse(body).reason,
    })),
    command(`POST ${at}/:registration/resume`, CommandRequest, ({ registration }) => {
      // Just a pause that the person made can be resumed. One with the reason key_changed needs a
      // new approval, and work that is not paused has a null reason and is refused too.
      if (registration.pauseReason !== 'person') refuse('registration_inactive');
      return { status: 'approved', pauseReason: null };
    }),
    command(`DELETE ${at}/:registration`, CommandRequest, () => ({
      status: 'ended',
      leaseUntil: null,
      nextFiringAt: null,
    })),
  ];
}
