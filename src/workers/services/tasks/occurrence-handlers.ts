/*
 * Lists the runs of tasks from this device, other devices and the cloud, and passes on what the
 * person decides about them. A decision goes to the cloud if `elsewhere` has the run, and
 * otherwise to the local scheduler. The scheduler is handed `notHere` for ids it does not have,
 * which tells a run held by another device from one that is not known at all.
 */
import type { CloudDecision } from '@corvelane/orchestration/occurrences/cloud-occurrences';
import {
  type EngineHandlers,
  OCCURRENCE_HELD_ELSEWHERE,
  OCCURRENCE_NOT_FOUND,
  type Occurrence,
  RpcError,
} from '@corvelane/protocol';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';

/** The runs of tasks, wherever they happen, and what the person decides about them. */
export function occurrenceHandlers({ tasks: { scheduler, occurrences, elsewhere }, engine, person }: Workspace) {
  const notHere = (id: string): never => {
    const device = elsewhere.deviceOf(id);
    if (device) throw new RpcError(`occurrence ${id} ran on ${device}`, OCCURRENCE_HELD_ELSEWHERE);
    throw new RpcError(`occurrence not found: ${id}`, OCCURRENCE_NOT_FOUND);
  };
  /** Whoever runs it takes the person's word on it. */
  const decide = async (id: string, decision: CloudDecision, here: () => Promise<unknown>) => {
    if (elsewhere.has(id)) {
      // Awaited before the event, so windows hear of a change only once the cloud has taken the
      // decision; if the call fails, the error goes back and nothing is announced.
      await inCloud(() => elsewhere.decide(id, decision));
      engine.events.emit({ type: 'occurrence.updated', occurrenceId: id });
    } else await here();
    return {};
  };

  return {
    'occurrence.list': async ({ taskId, limit }) => {
      // What this device knows is shown at once; news comes as it is read.
      if (taskId !== undefined) elsewhere.readAgain(taskId);
      // Later entries replace earlier ones with the same id: first other devices, then the cloud,
      // then this device. A run known both here and from another device is thus shown as the local
      // one, without a `deviceName`, and is missing from the `elsewhere` list.
      const found = new Map<string, { occurrence: Occurrence; deviceName?: string }>();
      for (const { occurrence, deviceName } of elsewhere.onDevices(taskId)) {
        found.set(occurrence.id, { occurrence, deviceName });
      }
      const own = await occurrences.list({ taskId });
      for (const occurrence of [...elsewhere.inCloud(taskId), ...own]) found.set(occurrence.id, { occurrence });
      // Cut only after merging and sorting, so `limit` counts the newest runs across all places;
      // without a limit, all are returned.
      const listed = Array.from(found.values())
        .toSorted((a, b) => Date.parse(b.occurrence.startedAt) - Date.parse(a.occurrence.startedAt))
        .slice(0, limit);
      return {
        occurrences: listed.map(({ occurrence }) => occurrence),
        elsewhere: listed.flatMap(({ occurrence: { id }, deviceName }) =>
          deviceName === undefined ? [] : [{ occurrenceId: id, deviceName }],
        ),
      };
    },
    'task.verdict': ({ occurrenceId: id, verdict, note }) =>
      decide(id, { action: 'verdict', verdict, ...(verdict === 'changes' && { note }) }, () => {
        // Anything other than “approve” and “changes” stops the run.
        if (verdict === 'approve') return scheduler.approve(id, notHere);
        if (verdict === 'changes') return scheduler.requestChanges(id, note, notHere);
        return scheduler.stopOccurrence(id, notHere, person);
      }),
    'task.tickManual': ({ occurrenceId: id }) =>
      decide(id, { action: 'tick' }, () => scheduler.tickOff(id, notHere, person)),
    'task.retry': ({ occurrenceId: id }) => decide(id, { action: 'retry' }, () => scheduler.retry(id, notHere)),
    'task.cancel': ({ occurrenceId: id }) =>
      decide(id, { action: 'cancel' }, () => scheduler.cancel(id, notHere, person)),
  } satisfies Partial<EngineHandlers>;
}
