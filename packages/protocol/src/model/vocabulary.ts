// The small ids and enumerations that many records share. It imports no other record, so every record may import it.
import { record, TimeOrderedUuid, Uuid, z } from '../util/schema.ts';

/** What may name a file or folder inside a thread's folder, or stand in a request's path. */
export const SAFE_ID = /^[A-Za-z0-9_-]+$/;

export const ActorKind = z.enum(['user', 'agent', 'external', 'connector', 'system', 'plugin']);
export type ActorKind = z.infer<typeof ActorKind>;

/** Who did something; stamped on every write, checkpoint, event and decision. */
export const Actor = record({ kind: ActorKind, id: z.string().min(1), displayName: z.string().optional() });
export type Actor = z.infer<typeof Actor>;

export const EXTERNAL_ACTOR: Actor = { kind: 'external', id: 'filesystem' };
export const SCHEDULER_ACTOR: Actor = { kind: 'system', id: 'scheduler', displayName: 'Scheduler' };
/** The cloud does not tell on whose device something was moved or deleted. */
export const CLOUD_ACTOR: Actor = { kind: 'system', id: 'cloud', displayName: 'Corvelane Cloud' };
export const isCloudActor = ({ kind, id }: Actor): boolean => kind === CLOUD_ACTOR.kind && id === CLOUD_ACTOR.id;

/** Where the definition of an agent, skill or connector lives; functions that look in both places look in this order. */
export const DefinitionScope = z.enum(['workspace', 'personal']);
export type DefinitionScope = z.infer<typeof DefinitionScope>;

/** With "read" an agent gets only a connector's read-only tools, with "change" all that are not blocked. */
export const ConnectorGrantMode = z.enum(['read', 'change']);
export type ConnectorGrantMode = z.infer<typeof ConnectorGrantMode>;

/** How far a dollar figure can be trusted; "plan" stands for work paid by a subscription with the program's vendor. */
export const CostStatus = z.enum(['actual', 'estimated', 'unknown', 'plan']);
export type CostStatus = z.infer<typeof CostStatus>;

/** Where a conversation's turns run. */
export const RunsOn = z.enum(['device', 'cloud']);
export type RunsOn = z.infer<typeof RunsOn>;

export const ProjectRole = z.enum(['coordinator', 'thread', 'review']);
export type ProjectRole = z.infer<typeof ProjectRole>;

/** Who pays for a model call: the account's allowance, or the person's own provider key. */
export const AiFunding = z.enum(['allowance', 'byok']);
export type AiFunding = z.infer<typeof AiFunding>;

/** The providers whose keys the account can hold. */
export const CloudKeyProvider = z.enum(['anthropic', 'openai', 'google']);
export type CloudKeyProvider = z.infer<typeof CloudKeyProvider>;

/** How this device is labelled to the person's other devices. */
export const DeviceName = z.string().trim().min(1).max(100);
export type DeviceName = z.infer<typeof DeviceName>;

export const WorkspaceId = Uuid.brand<'WorkspaceId'>();
export type WorkspaceId = z.infer<typeof WorkspaceId>;
/** Chosen by the device that creates the resource. */
export const ResourceId = TimeOrderedUuid.brand<'ResourceId'>();
export type ResourceId = z.infer<typeof ResourceId>;
/** Makes a command safe to send twice. */
export const CommandId = TimeOrderedUuid.brand<'CommandId'>();
export type CommandId = z.infer<typeof CommandId>;
/** The generation of a page's or canvas's content; a new one starts a new live document at the relay. */
export const ContentEpoch = z.int().min(1).brand<'ContentEpoch'>();
export type ContentEpoch = z.infer<typeof ContentEpoch>;
