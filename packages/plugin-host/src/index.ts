// Runs in a window too. What needs Node is in `thread/`.
export * from './boot-here.ts';
export * from './host-functions.ts';
export * from './limits.ts';
export type { Json } from './marshal.ts';
export * from './plugin-host.ts';
export * from './plugin-instance.ts';
export * from './running-plugin.ts';
export * from './strike-counter.ts';
export * from './vm/errors.ts';
