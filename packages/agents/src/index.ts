// What the engine builds from. Everything else is imported by its file, so that nothing heavy is loaded early.
export { APP_DEFAULT_MODEL_REF, resolveModelRef } from './models/choose-model.ts';
export type { RegistryInputs } from './models/offered-models.ts';
export { profilesFor, type ProviderProfile } from './models/profiles.ts';
export { createRegistry, type ModelRegistry } from './models/registry.ts';
export type { AgentRunEvent } from './runtime/run/run-events.ts';
export type * from './runtime/turn/turn-params.ts';
export { withThreadLock } from './threads/lock.ts';
export { ThreadUnreadableError, unlessUnreadable } from './threads/records.ts';
export type { ThreadRemote } from './threads/remote.ts';
export { ThreadStore } from './threads/store.ts';
