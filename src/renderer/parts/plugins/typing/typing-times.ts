import { signal } from '@angular/core';

const TOLD_EVERY_MS = 1000;

interface TypingTime {
  readonly lastMs: number;
  readonly maxMs: number;
  readonly calls: number;
}

/** How long plugins kept the person who typed. Readers learn of it now and then, not with every letter. */
export function typingTimes() {
  const times = new Map<string, TypingTime>();
  const told = signal<ReadonlyMap<string, TypingTime>>(new Map());
  let toldAt = -Infinity;
  return {
    timingFor: (pluginId: string): TypingTime | undefined => told().get(pluginId),
    note: (pluginId: string, lastMs: number): void => {
      const { maxMs, calls } = times.get(pluginId) ?? { maxMs: 0, calls: 0 };
      times.set(pluginId, { lastMs, maxMs: Math.max(maxMs, lastMs), calls: calls + 1 });
      const now = performance.now();
      if (now - toldAt < TOLD_EVERY_MS) return;
      toldAt = now;
      told.set(new Map(times));
    },
    forget: (pluginId: string): void => {
      times.delete(pluginId);
      told.set(new Map(times));
    },
  };
}
