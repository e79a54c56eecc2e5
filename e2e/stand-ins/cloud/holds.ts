// Which of several devices runs each task and routine.
import {
  DeviceHold,
  DeviceHoldList,
  HoldSubjectId,
  ReleaseDeviceHoldRequest,
  SetDeviceHoldRequest,
} from '@corvelane/protocol/model/work/holds';
import { openWorkspace } from './access.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { changed, type Cloud, type Workspace } from './state.ts';

export function holdRoutes(cloud: Cloud): Route[] {
  // Stores a hold over any earlier one of the same subject and announces the change. A subject
  // that is absent or does not parse ends in not_found before anything is written.
  const keep = (workspace: Workspace, subject: string | undefined, holder: DeviceHold['holder']): DeviceHold => {
    const subjectId = HoldSubjectId.safeParse(subject).data ?? refuse('not_found');
    const hold = { subjectId, holder, changedAt: cloud.clock.instant() };
    workspace.holds.set(subjectId, hold);
    changed(workspace, { kind: 'hold.changed' });
    return hold;
  };

  return [
    route('GET /api/workspaces/:id/holds', { answer: DeviceHoldList }, ({ params, person }) => ({
      holds: [...openWorkspace(cloud, person, params['id']).holds.values()],
    })),

    route(
      'PUT /api/workspaces/:id/holds/:subject',
      { body: SetDeviceHoldRequest, answer: DeviceHold },
      ({ body: { holder, expected }, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id'], 'editor');
        const there = workspace.holds.get(params['subject'] ?? '');
        // Compare and set: with expected, an entry must exist and its holder must match, a
        // released one counting as null. Without expected, there must be no entry at all, so a
        // released subject no longer passes as untouched.
        const isExpected = expected ? there && (there.holder?.replicaId ?? null) === expected.replicaId : !there;
        if (!isExpected) refuse('hold_changed');
        return keep(workspace, params['subject'], holder && { ...holder, userId: person.id, personName: person.name });
      },
    ),

    route(
      'DELETE /api/workspaces/:id/holds/:subject',
      { body: ReleaseDeviceHoldRequest },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id']);
        const isHeldBy = workspace.holds.get(params['subject'] ?? '')?.holder?.replicaId;
        // Releasing keeps the entry with a null holder instead of deleting it. When another device
        // holds the subject by now, nothing changes and the call still succeeds, so a late release
        // cannot take the hold from its new owner.
        if (isHeldBy === body.replicaId) keep(workspace, params['subject'], null);
      },
    ),
  ];
}
