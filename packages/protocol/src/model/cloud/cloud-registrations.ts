// Work that the person approved to run in the cloud. The cloud keeps these records; the engine reads them.
import { strictRecord, Uuid, z } from '../../util/schema.ts';
import { CommandRequest, WorkspaceReceipt } from './cloud-resources.ts';
import { RunFunding, RunScope } from './cloud-runs.ts';
import { CloudKeyProvider, ResourceId, WorkspaceId } from '../vocabulary.ts';

export const RegistrationId = Uuid;
export type RegistrationId = z.infer<typeof RegistrationId>;

export const RegistrationKind = z.enum(['task', 'routine', 'project']);
export type RegistrationKind = z.infer<typeof RegistrationKind>;

export const RegistrationStatus = z.enum(['approved', 'paused', 'ended']);
export type RegistrationStatus = z.infer<typeof RegistrationStatus>;

export const RegistrationPauseReason = z.enum([
  /** The person switched the work off. */
  'person',
  'key_changed',
  'agent_moved',
  /** The person can no longer edit the workspace. */
  'access_lost',
  /** The provider refused the person's key, or the key's spending cap is reached. */
  'key_refused',
  /** A connector sign-in that the work was approved with was replaced. */
  'connection_changed',
  /** Such a sign-in was removed or needs a new one. */
  'connection_lost',
]);
export type RegistrationPauseReason = z.infer<typeof RegistrationPauseReason>;

/** Who starts the work when it is due. */
export const RegistrationScheduler = z.enum(['device', 'cloud']);
export type RegistrationScheduler = z.infer<typeof RegistrationScheduler>;

/** Who pays for the work; approved work always has somebody. */
const Funding = RunFunding.unwrap();

const approved = {
  kind: RegistrationKind,
  resourceId: ResourceId,
  /** The task's or agent's own id, which survives a rename of its page. */
  subjectId: z.string().min(1),
  timezone: z.string().min(1),
  scope: RunScope,
  funding: Funding,
};

export const Registration = strictRecord({
  id: RegistrationId,
  workspaceId: WorkspaceId,
  ...approved,
  provider: CloudKeyProvider.nullable(),
  providerKeyRevision: z.int().positive().nullable(),
  status: RegistrationStatus,
  pauseReason: RegistrationPauseReason.nullable(),
  /** The connector whose sign-in paused the work. */
  pausedConnectorId: z.string().nullable(),
  scheduler: RegistrationScheduler,
  /** While the device holds the schedule: when the cloud takes it if the device does not answer. */
  leaseUntil: z.string().nullable(),
  /** While the cloud holds the schedule. */
  nextFiringAt: z.string().nullable(),
  revision: z.int().positive(),
  approvedAt: z.string(),
  updatedAt: z.string(),
});
export type Registration = z.infer<typeof Registration>;

export const ApproveRegistrationRequest = CommandRequest.extend({
  ...approved,
  provider: CloudKeyProvider.optional(),
  /** The connectors of the work's agents; the account's sign-ins among them are bound to the registration. */
  connectorIds: z.array(z.string().min(1)),
  /** A setting of this device, which the cloud cannot know. */
  assistantTrusted: z.boolean(),
}).refine(
  ({ funding, provider }) => (funding === 'byok') === (provider !== undefined),
  'a BYOK registration names its provider, and only a BYOK one does',
);
export type ApproveRegistrationRequest = z.infer<typeof ApproveRegistrationRequest>;

export const PauseRegistrationRequest = CommandRequest.extend({ reason: z.enum(['person', 'agent_moved']) });
export type PauseRegistrationRequest = z.infer<typeof PauseRegistrationRequest>;

export const RegistrationReceipt = WorkspaceReceipt.extend({ registration: Registration });
export type RegistrationReceipt = z.infer<typeof RegistrationReceipt>;

export const RegistrationList = strictRecord({ registrations: z.array(Registration) });
export type RegistrationList = z.infer<typeof RegistrationList>;

/** What an agent spent in the cloud in one month. */
export const MonthSpend = strictRecord({ month: z.string(), usd: z.number().min(0) });
export type MonthSpend = z.infer<typeof MonthSpend>;

/** The task, routine or project of this folder that a registration is about. */
export const RegistrationSubject = strictRecord({ kind: RegistrationKind, subjectId: z.string().min(1) });
export type RegistrationSubject = z.infer<typeof RegistrationSubject>;

/** What the person approves when work moves to the cloud. */
export const RegistrationTerms = RegistrationSubject.extend({
  path: z.string(),
  agentName: z.string().nullable(),
  /** Whether the agent's writes go in without the person's review; null when no agent runs the work. */
  agentTrusted: z.boolean().nullable(),
  funding: Funding,
  provider: CloudKeyProvider.nullable(),
});
export type RegistrationTerms = z.infer<typeof RegistrationTerms>;
