// Devices share what their tasks did through the cloud, which also runs tasks itself.
import { Instant, strictRecord, z } from '../../util/schema.ts';
import { CommandRequest, WorkspaceReceipt } from './cloud-resources.ts';
import { ReplicaId } from '../work/holds.ts';
import { Occurrence } from '../work/occurrences.ts';
import { ThreadId } from '../threads/thread-ids.ts';
import { DeviceName } from '../vocabulary.ts';

/** Of each task a device shares its newest occurrences, and all that are live or ended within the window. */
export const OCCURRENCE_HISTORY_CAP = 100;
export const OCCURRENCE_LANES_WINDOW_MS = 24 * 60 * 60 * 1000;

/** The person's verdict on a step waiting for review; asking for changes takes a note. */
export const OccurrenceVerdictRequest = CommandRequest.extend({
  verdict: z.enum(['approve', 'changes', 'stop']),
  note: z.string().trim().default(''),
}).refine(({ verdict, note }) => verdict !== 'changes' || note !== '', {
  path: ['note'],
  message: 'requesting changes needs a note',
});
export type OccurrenceVerdictRequest = z.infer<typeof OccurrenceVerdictRequest>;

export const OccurrenceReceipt = WorkspaceReceipt.extend({ occurrence: Occurrence });
export type OccurrenceReceipt = z.infer<typeof OccurrenceReceipt>;

/** An occurrence with the device that ran it. */
export const DeviceOccurrenceFields = strictRecord({
  replicaId: ReplicaId,
  deviceName: DeviceName,
  occurrence: Occurrence,
});
export type DeviceOccurrenceFields = z.infer<typeof DeviceOccurrenceFields>;
export const ElsewhereOccurrence = DeviceOccurrenceFields;
export type ElsewhereOccurrence = DeviceOccurrenceFields;

const isInstant = (time: string | undefined): boolean => time === undefined || Instant.safeParse(time).success;

export const DeviceOccurrenceRequest = DeviceOccurrenceFields.extend({ version: z.literal(1) }).refine(
  ({ occurrence }) => isInstant(occurrence.startedAt) && isInstant(occurrence.endedAt),
  { path: ['occurrence'], message: 'an occurrence carries its times as ISO instants' },
);
export type DeviceOccurrenceRequest = z.infer<typeof DeviceOccurrenceRequest>;

/** Takes back everything that this device's copy sent. */
export const DeviceOccurrencesRemoval = strictRecord({ version: z.literal(1), replicaId: ReplicaId });
export type DeviceOccurrencesRemoval = z.infer<typeof DeviceOccurrencesRemoval>;

export const OccurrenceList = strictRecord({
  /** Those that the cloud ran. */
  occurrences: z.array(Occurrence),
  /** Those that devices ran, this one's own among them. */
  elsewhere: z.array(ElsewhereOccurrence),
});
export type OccurrenceList = z.infer<typeof OccurrenceList>;

/** The conversations that an occurrence's runs are in. */
export const OccurrenceThreads = strictRecord({ threadIds: z.array(ThreadId) });
export type OccurrenceThreads = z.infer<typeof OccurrenceThreads>;
