// Scheduled work may run on any of several devices. The cloud's holds name the one; this device's file names its own.
import { Instant, record, strictRecord, z } from '../../util/schema.ts';
import { AgentId } from '../agents/agent-ids.ts';
import { TaskId } from './tasks.ts';
import { DeviceName } from '../vocabulary.ts';

/** A task, or an agent for its routine. */
export const HoldSubjectId = z.union([TaskId, AgentId]);
export type HoldSubjectId = z.infer<typeof HoldSubjectId>;

/** One device's copy of a synced workspace. */
export const ReplicaId = z.string().min(1);
export type ReplicaId = z.infer<typeof ReplicaId>;

export const DeviceHolder = strictRecord({
  replicaId: ReplicaId,
  deviceName: DeviceName,
  userId: z.string(),
  personName: z.string(),
});
export type DeviceHolder = z.infer<typeof DeviceHolder>;

export const DeviceHold = strictRecord({
  subjectId: HoldSubjectId,
  /** Null: switched off for every device. */
  holder: DeviceHolder.nullable(),
  /** Versions the record, so that a switch made over an older one can be told from a later word. */
  changedAt: Instant,
});
export type DeviceHold = z.infer<typeof DeviceHold>;
export const DeviceHoldList = strictRecord({ holds: z.array(DeviceHold) });
export type DeviceHoldList = z.infer<typeof DeviceHoldList>;

const HoldingDevice = strictRecord({ replicaId: ReplicaId, deviceName: DeviceName });

export const SetDeviceHoldRequest = strictRecord({
  version: z.literal(1),
  /** The asking device itself, or null to switch the work off for every device. */
  holder: HoldingDevice.nullable(),
  /** The record that the write is made over: none, or one with this holder or without any. */
  expected: strictRecord({ replicaId: ReplicaId.nullable() }).nullable(),
});
export type SetDeviceHoldRequest = z.infer<typeof SetDeviceHoldRequest>;

export const ReleaseDeviceHoldRequest = strictRecord({ version: z.literal(1), replicaId: ReplicaId });
export type ReleaseDeviceHoldRequest = z.infer<typeof ReleaseDeviceHoldRequest>;

/** The record changed since this device read it. */
export const HoldRefusal = z.literal('changed');
export type HoldRefusal = z.infer<typeof HoldRefusal>;

/** Without a refusal the switch went through, or waits to be told to the server. */
export const HoldOutcome = record({ refused: HoldRefusal.optional() });
export type HoldOutcome = z.infer<typeof HoldOutcome>;

/** A switch made here that the server has still to hear of. */
export const Untold = strictRecord({
  switched: z.enum(['on', 'off']),
  /** When the hold record last changed as this device knew it; null when there was none. */
  over: Instant.nullable(),
  /** For a take-over, the device that the claim expects to hold the work. */
  from: HoldingDevice.optional(),
});
export type Untold = z.infer<typeof Untold>;

/** What is switched on here. In a folder that follows a cloud workspace it follows the holds, elsewhere it decides. */
export const SwitchedOnFile = strictRecord({
  formatVersion: z.literal(2),
  routines: z.array(AgentId).default([]),
  tasks: z.array(TaskId).default([]),
  /** Why the scheduler switched a task off. */
  offReasons: z.record(TaskId, z.string()).default({}),
  untold: z.record(HoldSubjectId, Untold).default({}),
});
export type SwitchedOnFile = z.infer<typeof SwitchedOnFile>;

export const emptySwitchedOn = (): SwitchedOnFile => ({
  formatVersion: 2,
  routines: [],
  tasks: [],
  offReasons: {},
  untold: {},
});
