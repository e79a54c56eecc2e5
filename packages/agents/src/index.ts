// What the engine builds from. Everything else is imported by its file, so that nothing heavy is loaded early.
export { APP_DEFAULT_MODEL_REF } from './models/choose-model.ts';
export type * from './runtime/turn/turn-params.ts';
export { withThreadLock } from './threads/lock.ts';
export { unlessUnreadable } from './threads/records.ts';
export { ThreadStore } from './threads/store.ts';
