/*
 * Moves work between the devices and the cloud while keeping two records in step: the mark in the
 * work's page, which stops devices from starting it, and the registration in the cloud. Approving
 * marks first and registers second, and ending goes the other way round, so a failure halfway does
 * not leave both sides running it. An end that the cloud has yet to hear is stored as owed and
 * settled later, at the latest before the next listing. Answers from the cloud pass through one
 * place that remembers the approval times.
 */
import { grantedMode } from '@corvelane/agents/connectors/for-run';
import type { SyncSession } from '@corvelane/core/sync/state';
import { type Registration, type RegistrationSubject, type RegistrationTerms, RpcError } from '@corvelane/protocol';
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  type PauseRegistrationRequest,
  RegistrationList,
  RegistrationReceipt,
} from '@corvelane/protocol/model/cloud/cloud-registrations';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { connectorRunsOnDeviceOnly } from '@corvelane/protocol/model/connectors/connectors';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { isLive } from '@corvelane/orchestration/occurrences/store';
import { cloudFailureKind, isAnswerLost } from '@corvelane/storage/cloud/failures';
import type { CloudCall } from '@corvelane/storage/cloud/request';
import { cloudNotRunning, type CloudScope, notInCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../../workspace/workspace.ts';
import { cloudScope } from '../scope.ts';
import { type OwedEnd, OwedEnds } from './owed-ends.ts';
import { markCloud, subjectOf } from './subjects.ts';

type PauseReason = PauseRegistrationRequest['reason'];

/** Work of this folder that the person lets the cloud run. The cloud and the pages say how it stands. */
export class CloudRegistrations {
  readonly #workspace: Workspace;
  readonly #scope: CloudScope<SyncSession>;
  readonly #owed: OwedEnds;
  /**
   * Settlings run one after the other. Two at once would read the same owed ends and send each of
   * them twice.
   */
  readonly #settling = new Mutex();
  /** When each work was approved, as last heard. */
  readonly #approvedAt = new Map<string, string>();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.#scope = cloudScope(workspace);
    this.#owed = new OwedEnds(workspace.engine.root);
  }

  async terms(subject: RegistrationSubject): Promise<RegistrationTerms> {
    const { path, persona } = await subjectOf(this.#workspace, subject);
    const { settings } = await this.#workspace.client['settings.get']({});
    const paid = await this.#scope.funding(persona?.model ?? settings.ai.defaultModel);
    return {
      ...subject,
      path,
      agentName: persona?.name ?? null,
      agentTrusted: persona?.trusted ?? null,
      funding: paid.funding,
      provider: paid.funding === 'byok' ? paid.provider : null,
    };
  }

  /** From its mark on, no device starts the work by itself. The cloud does once none still works on it. */
  async approve(subject: RegistrationSubject, timezone: string, fireNow: boolean): Promise<Registration> {
    // Checked before the page is touched, so without a cloud to ask there is no mark to undo.
    this.#scope.required();
    // False when the mark was already there. An earlier approval may then still stand, so a
    // failure below must leave the mark.
    const isNew = await markCloud(this.#workspace, subject, true);
    let registration: Registration;
    try {
      // The marked page goes up first, because the registration names it by its resource id and is
      // refused here without one.
      await this.#workspace.cloud.syncNow();
      registration = await this.#register(subject, timezone);
    } catch (error) {
      // The mark goes before the end is noted as owed, because settling may put it back if the
      // cloud did give the approval. A plain refusal gave nothing, so nothing is owed.
      if (isNew) await markCloud(this.#workspace, subject, false);
      if (isNew && isAnswerLost(error)) await this.#owe(subject, { isAsked: true });
      throw error;
    }
    // An end owed from before would otherwise hide this new registration from the list, or even
    // end it.
    await this.#owed.settled(subject.subjectId);
    // Left running unless the work is to fire now. It logs its own failures and never rejects, so
    // nobody has to catch them.
    const handedOver = registration.scheduler === 'device' ? this.#handOver(subject, registration) : Promise.resolve();
    if (!fireNow) return registration;
    // Firing waits until the work has stopped on the devices, which takes as long as the run in
    // progress does.
    await handedOver;
    return this.fire(subject);
  }

  async list(): Promise<Registration[]> {
    if (!this.#scope.current()) return [];
    await this.settleOwed();
    // What is still owed after settling is left out: the person took it back, though the cloud may
    // still have it.
    const owed = new Set((await this.#owed.list()).map(({ subjectId }) => subjectId));
    return (await this.#all()).filter(({ subjectId }) => !owed.has(subjectId));
  }

  async fire(subject: RegistrationSubject): Promise<Registration> {
    return this.#command('POST', `${(await this.#mustRun(subject)).id}/fire`);
  }

  async switch(subject: RegistrationSubject, on: boolean): Promise<void> {
    const { id } = await this.#mustRun(subject);
    if (on) await this.#command('POST', `${id}/resume`);
    else await this.#pause(id, 'person');
  }

  /** Nobody waits for the cloud, which the work may not even have reached. */
  async agentMoved(subject: RegistrationSubject): Promise<void> {
    await told('pause', async () => {
      const live = await this.#live(subject);
      if (live) await this.#pause(live.id, 'agent_moved');
    });
  }

  /** The devices run the work again only once the cloud has let go of it. */
  async end(subject: RegistrationSubject): Promise<void> {
    // Without a sign-in no live registration can be looked up, and the mark would be removed while
    // the cloud still runs the work. A folder that follows no cloud workspace only loses its mark.
    if (this.#scope.follows()) this.#scope.signedIn();
    const live = await this.#live(subject);
    // If this fails, the mark below stays and the devices keep away from the work.
    if (live) await this.#command('DELETE', live.id);
    await markCloud(this.#workspace, subject, false);
  }

  /** For work that is gone: the cloud is told as soon as it can be reached. */
  letGo(subject: RegistrationSubject): Promise<void> {
    return this.#owe(subject, {});
  }

  /** The same for work that the cloud is known not to run. */
  async takeBack(subject: RegistrationSubject): Promise<void> {
    await markCloud(this.#workspace, subject, false);
    // The time tells this approval from a later one. When none was heard, whichever registration
    // is live gets ended.
    await this.#owe(subject, { approvedAt: this.#approvedAt.get(subject.subjectId) });
  }

  /** To be called once the page says what it should: settling it may change that again. */
  async #owe({ kind, subjectId }: RegistrationSubject, about: Pick<OwedEnd, 'approvedAt' | 'isAsked'>): Promise<void> {
    const bound = this.#workspace.cloud.binding();
    if (!bound) return;
    const { workspaceId, userId } = bound;
    await this.#owed.add({ kind, subjectId, workspaceId, userId, ...about });
    // Not waited for: the end is stored by now, and the cloud may be out of reach for long.
    this.settleOwed().catch((error: unknown) => {
      console.error('what the cloud is owed could not be read', error);
    });
  }

  settleOwed(): Promise<void> {
    return this.#settling.run(async () => {
      const current = this.#scope.current();
      if (!current) return;
      const { session, workspaceId } = current;
      // Ends owed to another workspace, or by another person, stay stored until that pair is
      // current again.
      const mine = (await this.#owed.list()).filter(
        (end) => end.workspaceId === workspaceId && end.userId === session.userId,
      );
      for (const { kind, subjectId, approvedAt, isAsked } of mine) {
        // Each end fails on its own: the error is logged, the end stays owed and the next one is
        // tried.
        await told('end', async () => {
          const subject = { kind, subjectId };
          const live = await this.#live(subject);
          if (live) {
            // Owed for 09:00 with a live approval of 10:00, it stands. With equal times it ends,
            // and so it does with no known time, since the live one is then compared with itself.
            const stands = isAsked || (approvedAt ?? live.approvedAt) !== live.approvedAt;
            // Only one of the two may run it, so what cannot be marked ends there.
            const isMarked = stands && (await isDone(markCloud(this.#workspace, subject, true)));
            // A refusal counts as settled. Other failures are thrown on, which skips the line
            // below and keeps the end owed.
            if (!isMarked) await this.#command('DELETE', live.id).catch(unlessRefused);
          }
          await this.#owed.settled(subjectId);
        });
      }
    });
  }

  async #register(subject: RegistrationSubject, timezone: string): Promise<Registration> {
    const { client, cloud } = this.#workspace;
    const { path, funding, provider } = await this.terms(subject);
    const resourceId = cloud.resourceIdOf(path);
    if (!resourceId) throw notInCloud();
    // For a task this includes the agents of its steps, so their connectors are registered too.
    const { agents } = await subjectOf(this.#workspace, subject);
    const connectors = (await client['connector.list']({})).connectors.flatMap(({ connector }) => connector ?? []);
    const { settings } = await client['settings.get']({});
    // The connectors named are those that need a sign-in, can run away from a device and are
    // granted to at least one of the agents.
    const body = {
      ...subject,
      resourceId,
      timezone,
      scope: null,
      funding,
      ...(provider && { provider }),
      connectorIds: connectors
        .filter((one) => one.auth !== 'none' && !connectorRunsOnDeviceOnly(one))
        .filter(({ id }) => agents.some((agent) => grantedMode(agent, id)))
        .map(({ id }) => id),
      assistantTrusted: settings.agents.assistant.trusted,
    };
    try {
      return await this.#command('PUT', '', body);
    } catch (error) {
      // Only this refusal is reworded, as the person can mend it. Its detail is matched with the
      // connector ids to find a name to show.
      if (!(error instanceof CloudRefused) || error.code !== 'connection_needs_reconnect') throw error;
      const name = connectors.find(({ id }) => id === error.detail)?.name ?? 'the connector';
      throw new RpcError(`Reconnect ${name} in Integrations, then approve again.`, error.code);
    }
  }

  /** Two places at once must not work on the same thing. */
  async #handOver(subject: RegistrationSubject, { id }: Registration): Promise<void> {
    const { engine, orchestrator, tasks } = this.#workspace;
    const { kind, subjectId } = subject;
    await told('acknowledge', async () => {
      for (;;) {
        // Listening starts before the check, so a run that ends between the check and the wait is
        // not missed. A promise resolves only once, hence a new one for each round.
        const changed = Promise.withResolvers<void>();
        const stops = [
          orchestrator.onLeft(changed.resolve),
          engine.events.on(
            ({ type }) => (type === 'occurrence.updated' || type === 'occurrences.changed') && changed.resolve(),
          ),
        ];
        try {
          if (!(await this.#isAtWork(subject))) break;
          await changed.promise;
        } finally {
          // Also on the way out of the loop, or every round would leave two listeners behind.
          for (const stop of stops) stop();
        }
      }
      // Another device would go on with it until it has the page with the mark.
      if (kind !== 'project' && tasks.switches.runsWhere(subjectId, kind)?.kind === 'other_device') {
        await tasks.switches.takeOver({ kind, id: subjectId });
      }
      // Reached only when nothing is at work any more. If a step above throws, the cloud is not
      // told.
      await this.#command('POST', `${id}/acknowledge`);
      engine.events.emit({ type: 'registrations.changed' });
    });
  }

  /** Here, or on another device as far as this one has heard. Should it never hear, the cloud takes over after a time. */
  async #isAtWork({ kind, subjectId }: RegistrationSubject): Promise<boolean> {
    const { orchestrator, tasks } = this.#workspace;
    if (kind === 'routine') return orchestrator.isRunningAgent(subjectId);
    // Runs on this device and those heard of from others count alike: one live run is enough to
    // hold the work back.
    const own = await tasks.occurrences.list({ taskId: subjectId });
    const others = tasks.elsewhere.onDevices(subjectId).map(({ occurrence }) => occurrence);
    return [...own, ...others].some(isLive);
  }

  async #all(): Promise<Registration[]> {
    const { workspaceId } = this.#scope.required();
    const path = `/api/workspaces/${workspaceId}/registrations`;
    return this.#heard((await this.#scope.request(path, { method: 'GET' }, RegistrationList)).registrations);
  }

  /** One that ended may stand beside the one that runs. */
  async #live({ kind, subjectId }: RegistrationSubject): Promise<Registration | null> {
    if (!this.#scope.current()) return null;
    // Inside this method the name means a registration that has not ended, not the imported check
    // for occurrences.
    const isLive = (one: Registration): boolean =>
      one.kind === kind && one.subjectId === subjectId && one.status !== 'ended';
    return (await this.#all()).find(isLive) ?? null;
  }

  async #mustRun(subject: RegistrationSubject): Promise<Registration> {
    this.#scope.required();
    const live = await this.#live(subject);
    if (!live) throw cloudNotRunning();
    return live;
  }

  #pause(id: string, reason: PauseReason): Promise<Registration> {
    return this.#command('POST', `${id}/pause`, { reason });
  }

  /**
   * An empty path addresses the collection itself, while "r1/fire" gives
   * ".../registrations/r1/fire". Each call gets a new command id, so calling again sends a new
   * command and does not repeat the old one.
   */
  async #command(method: CloudCall['method'], path: string, fields: object = {}): Promise<Registration> {
    const { workspaceId } = this.#scope.required();
    const body = { version: 1, commandId: newCommandId(), ...fields };
    const at = `/api/workspaces/${workspaceId}/registrations${path && `/${path}`}`;
    const { registration } = await this.#scope.request(at, { method, body }, RegistrationReceipt);
    this.#heard([registration]);
    return registration;
  }

  #heard(registrations: Registration[]): Registration[] {
    // An ended registration may stand beside the live one for the same work, and its older time
    // must not replace the live one's.
    const live = registrations.filter(({ status }) => status !== 'ended');
    for (const { subjectId, approvedAt } of live) this.#approvedAt.set(subjectId, approvedAt);
    return registrations;
  }
}

/**
 * Whatever fails in the callback is logged and goes no further, so callers carry on as if it had
 * worked. Steps after the failure are skipped.
 */
async function told(what: string, tell: () => Promise<void>): Promise<void> {
  await tell().catch((error: unknown) => {
    console.error(`the cloud could not be told to ${what} the registration`, error);
  });
}

/**
 * Tells only whether the work went through, not what it answered: a page that already had its mark
 * counts as done.
 */
const isDone = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

/** What the cloud will not end has ended, or never was this person's. */
function unlessRefused(error: unknown): void {
  if (cloudFailureKind(error) !== 'refused') throw error;
}
