/*
 * Keeps in the editor state the range of the picture that shows as source, and the addresses that
 * turned out to be no pictures. Effects set both; the range also follows edits.
 */
import { StateEffect, StateField } from '@codemirror/state';
import type { Stretch } from '../preview/reparsed.ts';

/** Shows a picture as its source until the selection leaves it. */
export const showImageSource = StateEffect.define<Stretch>();
/** What an address led to was no picture. */
export const notAnImage = StateEffect.define<string>();

export const imageSource = StateField.define<Stretch | null>({
  create: () => null,
  update(before, { effects, changes, selection, newSelection }) {
    const shown = effects.find((effect) => effect.is(showImageSource));
    if (shown) return shown.value;
    if (!before || (!selection && changes.empty)) return before;
    // Text typed at either edge counts as part of the source, so the range grows with it.
    const [from, to] = [changes.mapPos(before.from, -1), changes.mapPos(before.to, 1)];
    return newSelection.ranges.some((range) => range.from <= to && range.to >= from) ? { from, to } : null;
  },
});

export const failedProbes = StateField.define<ReadonlySet<string>>({
  create: () => new Set(),
  update(before, { effects }) {
    const failed = effects.filter((effect) => effect.is(notAnImage)).map(({ value }) => value);
    // The same set comes back when nothing failed, so that a comparison by identity shows a
    // change.
    return failed.length ? new Set([...before, ...failed]) : before;
  },
});
