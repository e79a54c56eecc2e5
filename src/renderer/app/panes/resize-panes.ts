import type { EditorWorkspaceState } from './panes.ts';

/** Moves width from one pane to its neighbour; neither ever loses all of it. */
export function resizePanes(
  state: EditorWorkspaceState,
  leftId: string,
  rightId: string,
  deltaWeight: number,
): EditorWorkspaceState {
  const index = state.islands.findIndex((island) => island.id === leftId);
  const left = state.islands[index];
  const right = state.islands[index + 1];
  if (!left || right?.id !== rightId || !Number.isFinite(deltaWeight)) return state;
  if (!(left.weight > 0 && right.weight > 0)) return state;
  const delta = Math.min(
    right.weight - leastOf(right.weight),
    Math.max(leastOf(left.weight) - left.weight, deltaWeight),
  );
  if (delta === 0) return state;
  const islands = state.islands
    .with(index, { ...left, weight: left.weight + delta })
    .with(index + 1, { ...right, weight: right.weight - delta });
  return { ...state, islands };
}

const leastOf = (weight: number): number => Math.min(Number.EPSILON, weight / 2);
