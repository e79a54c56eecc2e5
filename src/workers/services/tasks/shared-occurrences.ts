/*
 * Keeps this device and the other places where tasks run informed about each other. On the reading
 * side, cloud events set off a refresh of the known occurrences, then a pull of their
 * conversations, and end in an occurrences.changed event for the windows. On the sending side,
 * each local occurrence update and each sync round pass on what this device did. Both sides leave
 * their unsubscribing with the ending they are given.
 */
import { inBackground, Repeated } from '@corvelane/orchestration/background';
import { CloudOccurrences, takeConversations } from '@corvelane/orchestration/occurrences/cloud-occurrences';
import { OccurrenceSync } from '@corvelane/orchestration/occurrences/occurrence-sync';
import type { FileOccurrenceStore } from '@corvelane/orchestration/occurrences/store';
import type { LocalScheduler } from '@corvelane/orchestration/scheduler/scheduler';
import { wasUnasked } from '@corvelane/orchestration/switches/holds/hold-server';
import type { Ending } from '@corvelane/shared/ending';
import type { Workspace } from '../../workspace/workspace.ts';
import { cloudScope } from '../cloud/scope.ts';

/** What the cloud and the person's other devices do for the tasks of this workspace. */
export interface WorkElsewhere extends CloudOccurrences {
  /** Reads a task's whole history again, and tells the windows if there is news in it. */
  readonly readAgain: (taskId: string) => void;
  /** When the clock last started a task in another place since a due time, as far as anybody can say. */
  readonly startedSince: (taskId: string, due: string) => Promise<string | undefined>;
}

export function workElsewhere(workspace: Workspace, ending: Ending): WorkElsewhere {
  const { cloud, engine, threadSync } = workspace;
  const { registry } = cloud;
  const known = new CloudOccurrences(cloudScope(workspace), () => cloud.binding()?.replicaId ?? null);
  const changed = (): void => engine.events.emit({ type: 'occurrences.changed' });
  // Those of other devices come with all conversations.
  const conversationsOf = (taskId?: string): Promise<void> =>
    takeConversations(known.inCloud(taskId), {
      runs: registry,
      threadsOf: (id) => known.threadsOf(id),
      pull: (threadId) => threadSync.pull(threadId),
    });
  const logged = (error: unknown): void => {
    // Stays quiet without a binding and for errors that wasUnasked recognises. It does not throw
    // again, so whatever follows the catch still runs.
    if (cloud.binding() && !wasUnasked(error)) console.error('what other places did could not be read', error);
  };

  const reading = new Repeated(async () => {
    await known
      .refresh()
      .then(() => conversationsOf())
      .catch(logged);
    // Told even when the refresh or the pull failed, since the catch above has settled the chain
    // by then.
    changed();
  });
  const read = (): void => inBackground(reading.ask(), 'what other places did could not be told');
  const stops = [cloud.changed.occurrences.on(read), cloud.reachable.on(read)];
  ending.add('the news of work elsewhere', () => {
    for (const stop of stops) stop();
  });

  // Tasks whose history is being read now. A second ask for one of them is dropped, not queued,
  // and the finally below frees the task even after a failure.
  const busy = new Set<string>();
  const readHistory = async (taskId: string): Promise<void> => {
    // Taken as text, so that before and after are compared by content and not by object identity.
    const stood = (): string => JSON.stringify([known.inCloud(taskId), known.onDevices(taskId)]);
    const before = stood();
    await known.history(taskId);
    // Comes before the conversations are pulled, so that a slow or failing pull does not hold back
    // the news.
    if (stood() !== before) changed();
    await conversationsOf(taskId);
  };
  // Adds to the instance itself, since a spread copy would lose what sits on its prototype.
  return Object.assign(known, {
    readAgain: (taskId: string) => {
      if (busy.has(taskId) || !cloud.binding()) return;
      busy.add(taskId);
      void readHistory(taskId)
        .catch(logged)
        .finally(() => busy.delete(taskId));
    },
    startedSince: async (taskId: string, due: string) => {
      // After a failure this is undefined, so the caller cannot tell a history that could not be
      // read from one without a start.
      const all = await known.history(taskId).catch(logged);
      // Starts by hand do not count, and the due time itself does: for a due time of 09:00, a cron
      // start at 08:59 is left out and one at 09:00 is kept.
      const kept = all?.filter(
        ({ trigger, startedAt }) =>
          (trigger === 'cron' || trigger === 'at') && Date.parse(startedAt) >= Date.parse(due),
      );
      // Nothing is sorted here, so this is the latest start only as long as the history has the
      // newest first.
      return kept?.[0]?.startedAt;
    },
  });
}

/** Lets the other devices see what this one does for its tasks. */
export function shareOccurrences(
  workspace: Workspace,
  ending: Ending,
  occurrences: FileOccurrenceStore,
  scheduler: LocalScheduler,
): void {
  const { cloud, engine, secrets } = workspace;
  const scope = cloudScope(workspace);
  const sharing = new OccurrenceSync({
    registry: cloud.registry,
    // Given as a function, so that a binding made or dropped later is seen without building the
    // sync anew.
    binding: () => cloud.binding(),
    occurrences,
    threadsOf: scheduler.threadsOf,
    request: (path, call, schema) => scope.request(path, call, schema),
    userId: () => cloud.session?.userId ?? null,
    deviceName: () => secrets.current.deviceName,
  });
  const takeBack = (): void => void sharing.takeBackOwed();
  const stops = [
    engine.events.on(({ type }) => {
      if (type !== 'occurrence.updated' || !cloud.binding()) return;
      // What waits for its conversations goes after them, in the next round.
      void sharing.send().then((isWaiting) => isWaiting && cloud.syncSoon());
    }),
    cloud.alsoSync(async () => {
      // What is owed to be taken back goes before anything new is sent in the same round.
      await sharing.takeBackOwed();
      await sharing.send();
    }),
    cloud.leaving.on((binding) => {
      // The sync hears which binding goes before the taking back starts.
      sharing.leaving(binding);
      takeBack();
    }),
    secrets.changed.on(takeBack),
  ];
  ending.add('the sharing of what tasks do', () => {
    for (const stop of stops) stop();
  });
  // Once at the start too, without waiting for a sync round or a change of the secrets.
  takeBack();
}
