import { signal } from '@angular/core';
import { type EditorWorkspaceState, highestIslandNumber, NO_PANES } from './panes.ts';

export type PaneRule = (state: EditorWorkspaceState) => EditorWorkspaceState;

interface Snapshot {
  readonly state: EditorWorkspaceState;
  readonly islandSequence: number;
}

/**
 * The panes, and what they return to should the address not follow a change. Whatever else changes meanwhile, such as
 * a page's name, changes there too.
 */
export function paneTransactions(changed: (state: EditorWorkspaceState) => void) {
  const state = signal(NO_PANES);
  let islandSequence = 0;
  let baseline: Snapshot | undefined;
  let navigating = false;

  function put(next: EditorWorkspaceState): void {
    state.set(next);
    changed(next);
  }
  function mirror(rule: PaneRule): void {
    if (!baseline || navigating) return;
    const next = rule(baseline.state);
    baseline = { state: next, islandSequence: Math.max(baseline.islandSequence, highestIslandNumber(next)) };
  }
  function putBack(snapshot: Snapshot): void {
    islandSequence = snapshot.islandSequence;
    put(snapshot.state);
  }

  return {
    state: state.asReadonly(),
    newIslandId: (): string => `island-${++islandSequence}`,

    apply: (rule: PaneRule): void => {
      const next = rule(state());
      mirror(rule);
      if (next !== state()) put(next);
    },
    adopt: (restored: EditorWorkspaceState): void => {
      islandSequence = Math.max(islandSequence, highestIslandNumber(restored));
      state.set(restored);
    },

    /** Runs changes that the address is about to follow, and gives back how to undo them at once. */
    mutate: (mutation: () => void): (() => void) => {
      const before = { state: state(), islandSequence };
      const begins = !baseline;
      baseline ??= before;
      const undo = (): void => {
        putBack(before);
        if (begins) baseline = undefined;
      };
      navigating = true;
      try {
        mutation();
      } catch (error) {
        undo();
        throw error;
      } finally {
        navigating = false;
      }
      return undo;
    },
    commit: (): void => void (baseline = undefined),
    rollBack: (): boolean => {
      if (!baseline) return false;
      putBack(baseline);
      baseline = undefined;
      return true;
    },
  };
}
