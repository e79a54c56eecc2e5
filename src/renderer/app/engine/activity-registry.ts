import { computed, InjectionToken, signal } from '@angular/core';

type HeldKind = 'index' | 'agent' | 'plugin';

/** Work under way in the background. */
export interface HeldOperation {
  kind: HeldKind;
  /** Unique within its kind. */
  id: string;
  label: string;
  detail?: string | undefined;
  /** The agent of a run, or the plugin that works. */
  ownerId?: string;
  startedAt: number;
}

export type ActivityRegistry = ReturnType<typeof activityRegistry>;

export function activityRegistry() {
  const held = signal<readonly HeldOperation[]>([]);
  const isOne = (kind: HeldKind, id: string) => (entry: HeldOperation) => entry.kind === kind && entry.id === id;
  const drop = (ended: (entry: HeldOperation) => boolean): void => {
    if (held().some(ended)) held.update((entries) => entries.filter((entry) => !ended(entry)));
  };
  return {
    /** In the order in which they began. */
    entries: held.asReadonly(),
    count: computed(() => held().length),
    begin: ({ startedAt = Date.now(), ...entry }: Omit<HeldOperation, 'startedAt'> & { startedAt?: number }): void => {
      drop(isOne(entry.kind, entry.id));
      held.update((entries) => [...entries, { ...entry, startedAt }]);
    },
    update: (kind: HeldKind, id: string, patch: Partial<HeldOperation>): void => {
      const named = isOne(kind, id);
      if (!held().some(named)) return;
      held.update((entries) => entries.map((entry) => (named(entry) ? { ...entry, ...patch } : entry)));
    },
    end: (kind: HeldKind, id: string): void => drop(isOne(kind, id)),
  };
}

export const ActivityRegistry = new InjectionToken<ActivityRegistry>('activity', { factory: activityRegistry });
