import type { QuickJSSyncVariant } from 'quickjs-emscripten-core';

/** What one plugin may take of its host. */
export interface PluginLimits {
  memoryBytes: number;
  stackBytes: number;
  /** The computing time of one call, and of the script's first run. Waiting for the host is free. */
  callBudgetMs: number;
}

export interface EngineOptions extends PluginLimits {
  /** The build of the script engine, which differs between Node and a window. */
  variant: QuickJSSyncVariant;
  /** A monotonic clock in milliseconds. */
  now?: () => number;
  watcher?: RunWatcher;
}

/** Follows plugin code while it runs and nothing else can. */
export interface RunWatcher {
  started: () => void;
  /** Asked again and again; true ends the code there. */
  halted: () => boolean;
  ended: () => void;
}

const MIB = 1_048_576;

export const WORKER_LIMITS = { memoryBytes: 128 * MIB, stackBytes: MIB, callBudgetMs: 30_000 } as const;

/** For scripts that run inside a keystroke. */
export const RENDERER_HOOK_BUDGET_MS = { onType: 40, boot: 250 } as const;
export const RENDERER_LIMITS = {
  memoryBytes: 32 * MIB,
  stackBytes: MIB,
  callBudgetMs: RENDERER_HOOK_BUDGET_MS.boot,
} as const;

/** A plugin that did nothing for this long gives its memory back. */
export const IDLE_SUSPEND_MS = 300_000;
