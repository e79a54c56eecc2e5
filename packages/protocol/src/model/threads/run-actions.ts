// What a run leaves for the person: work it proposes to hand to another agent, the decisions on that, and questions.
import { record, z } from '../../util/schema.ts';
import { Actor } from '../vocabulary.ts';

/** The most hand-offs, and the most sub-agents, that one turn may start. */
export const MAX_ACTIONS_PER_TURN = 50;

export const AgentActionType = z.enum(['CREATE_TASK']);
export type AgentActionType = z.infer<typeof AgentActionType>;

export const CreateTaskAction = record({
  type: z.literal('CREATE_TASK'),
  /** The agent to hand the work to, by id or by name. */
  agent: z.string(),
  title: z.string(),
  /** The whole instruction; the receiving agent knows nothing else. */
  prompt: z.string(),
  /** With neither `at` nor `schedule` the work starts at once; both together are refused as "invalid_schedule". */
  at: z.string().optional(),
  schedule: z.string().optional(),
  readOnly: z.boolean().optional(),
});
export type CreateTaskAction = z.infer<typeof CreateTaskAction>;

export const AgentAction = z.discriminatedUnion('type', [CreateTaskAction]);
export type AgentAction = z.infer<typeof AgentAction>;

export const ActionWarningCode = z.enum([
  'unknown_agent',
  'agent_inactive',
  'not_a_collaborator',
  'self_dispatch',
  'cycle_risk',
  'depth_warning',
  'budget_low',
  'invalid_schedule',
  'invalid_when',
]);
export type ActionWarningCode = z.infer<typeof ActionWarningCode>;

export const ActionWarning = record({
  code: ActionWarningCode,
  /** "hard": the action cannot be carried out in this form. */
  severity: z.enum(['hard', 'soft']),
  message: z.string(),
});
export type ActionWarning = z.infer<typeof ActionWarning>;

/** A proposal waiting for the person; its id is the tool call that made it. */
export const PendingAction = record({
  id: z.string(),
  action: AgentAction,
  warnings: z.array(ActionWarning).default([]),
  createdAt: z.string(),
});
export type PendingAction = z.infer<typeof PendingAction>;

export const DispatchedActionStatus = z.enum(['dispatched', 'rejected']);
export type DispatchedActionStatus = z.infer<typeof DispatchedActionStatus>;

const decision = {
  status: DispatchedActionStatus,
  /** The thread that took the work. */
  threadId: z.string().optional(),
  /** The task page created. */
  taskPath: z.string().optional(),
  reason: z.string().optional(),
};

/** The decision on one proposal, as the message that records it carries it. */
export const DispatchOutcome = record({ ...decision, at: z.string(), by: Actor });
export type DispatchOutcome = z.infer<typeof DispatchOutcome>;

/** A decided proposal as listed to the person. */
export const DispatchedAction = record({
  id: z.string(),
  action: AgentAction,
  ...decision,
  dispatchedAt: z.string(),
  by: Actor.optional(),
});
export type DispatchedAction = z.infer<typeof DispatchedAction>;

/** Something a run waits on that only the person can answer. */
export const PendingQuestion = record({
  /** The approval id of the waiting tool call, else its tool call id. */
  id: z.string(),
  toolCallId: z.string(),
  question: z.string(),
  options: z.array(z.string()).default([]),
  /** Present when a connector's tool waits for permission to run. */
  kind: z.literal('connector').optional(),
  toolName: z.string().optional(),
  connectorName: z.string().optional(),
  /** What the tool would be given, a line for each argument. */
  input: z.string().optional(),
});
export type PendingQuestion = z.infer<typeof PendingQuestion>;

export const RunActions = record({
  runId: z.string(),
  pending: z.array(PendingAction).default([]),
  dispatched: z.array(DispatchedAction).default([]),
});
export type RunActions = z.infer<typeof RunActions>;
