// Between the engine's thread and the one in which plugins run. Both ends are ours; what plugin code had a hand in has
// been checked by the thread before it is sent.
import type { PluginApiErrorCode } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginLogLine } from '../host-bridge.ts';
import type { PluginLimits } from '../limits.ts';
import type { Json } from '../marshal.ts';

/** A failure goes between threads as its class's name and its words. */
export interface SentFailure {
  name: string;
  message: string;
  code?: string;
  guestStack?: string;
}
type Outcome = { ok: true; value: Json } | { ok: false; failure: SentFailure };
export type HostAnswer = { ok: true; value: unknown } | { ok: false; message: string; code: PluginApiErrorCode };

export interface Boot {
  pluginId: string;
  source: string;
  limits: PluginLimits;
  /** The names of what the plugin can ask its host. */
  functions: string[];
  /** One number, other than 0 once the instance is to stop, even in the middle of its code. */
  halt: Int32Array;
}

export interface Call {
  name: string;
  /** Another export, to be passed as the first argument. */
  target?: string;
  args: readonly unknown[];
}

/** All of one instance, by its number. Booting is its call 0. */
export type ToThread = { instance: number } & (
  | { type: 'boot'; boot: Boot }
  | { type: 'call'; id: number; call: Call }
  | { type: 'answer'; request: number; answer: HostAnswer }
  | { type: 'stop' }
);

export type FromThread = { instance: number } & (
  | { type: 'outcome'; id: number; outcome: Outcome }
  | { type: 'request'; request: number; name: string; args: Json[] }
  | { type: 'strike'; reason: string }
  | { type: 'stopped'; failure: SentFailure }
  /** Nothing more comes of this instance. */
  | { type: 'gone' }
  | { type: 'log'; line: PluginLogLine }
);

export type WithoutInstance<M> = M extends unknown ? Omit<M, 'instance'> : never;

/**
 * The places of what the thread shows of itself while it cannot answer: which instance's code runs, 0 for none, and a
 * number that changes as long as that code can be stopped.
 */
export const PULSE = { running: 0, beat: 1, places: 2 } as const;
