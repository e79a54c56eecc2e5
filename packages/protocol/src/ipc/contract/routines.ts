import { HoldOutcome } from '../../model/work/holds.ts';
import { RoutineStatus } from '../../model/work/routine-status.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing } from './fields.ts';

/** Work that the cloud holds is handed over there, and has nothing to show here yet. */
export const ranOn = <Shape extends z.ZodRawShape>(started: Shape) =>
  z.discriminatedUnion('ranOn', [
    record({ ranOn: z.literal('device'), ...started }),
    record({ ranOn: z.literal('cloud') }),
  ]);

export const routineMethods = {
  'routine.list': method(Nothing, record({ routines: z.array(RoutineStatus) })),
  'routine.run': method(record({ agentId: z.string() }), ranOn({ runId: z.string() })),
  'routine.setEnabled': method(record({ agentId: z.string(), enabled: z.boolean() }), HoldOutcome),
  /** Makes this device the one that runs a task or routine of another device. */
  'hold.takeOver': method(record({ kind: z.enum(['task', 'routine']), subjectId: z.string() }), HoldOutcome),
};
