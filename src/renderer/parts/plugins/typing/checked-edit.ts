import type { Json } from '@corvelane/plugin-host';
import type { OnTypeEdit, OnTypeRequest } from '../../editor/options.ts';

/** On each side of the cursor. */
const REACH = 256;
const LONGEST_INSERT = 2048;

/** What a plugin may do with its answer to something typed, or why it may not. Null when it wants nothing. */
export function checkedEdit(
  answer: Json,
  { window: { text }, cursor }: OnTypeRequest,
): { edit: OnTypeEdit } | { refused: string } | null {
  if (answer === null) return null;
  if (typeof answer !== 'object' || Array.isArray(answer)) return { refused: 'edit-shape' };
  const { from, to, insert } = answer;
  if (!isWhole(from) || !isWhole(to) || typeof insert !== 'string' || to < from) return { refused: 'edit-shape' };
  if (from < 0 || to > text.length) return { refused: 'edit-outside-window' };
  if (from < cursor - REACH || to > cursor + REACH) return { refused: 'edit-outside-caret-window' };
  if (insert.length > LONGEST_INSERT) return { refused: 'edit-over-insert-limit' };
  return { edit: { from, to, insert } };
}

const isWhole = (value: unknown): value is number => Number.isInteger(value);
