import type { Checkpoint } from '@corvelane/protocol';
import { type DiffRow, diffRows } from './diff-rows.ts';

/** How a proposed change is named, and what its button says. */
export const CHECKPOINT_INTENT_TEXTS: Readonly<
  Record<Checkpoint['intent'], { icon: string; verb: string; button: string }>
> = {
  write: { icon: 'lucidePencil', verb: 'Edit', button: 'Apply' },
  delete: { icon: 'lucideTrash2', verb: 'Delete', button: 'Delete' },
  move: { icon: 'lucideCornerDownRight', verb: 'Move', button: 'Move' },
  create_folder: { icon: 'lucideFilePlus', verb: 'Create', button: 'Create' },
};

/** A line of the old text beside the one that takes its place. */
export interface ChangeRow {
  kind: 'change' | 'context';
  left: string | null;
  right: string | null;
}

const CONTEXT_LINES = 2;
const LEFT_OUT = '⋯';
const context = (text: string): ChangeRow => ({ kind: 'context', left: text, right: text });

/** What changed, with a little of what stands around it. */
export function lineDiffRows(before: string, after: string): ChangeRow[] {
  const parts = partsOf(diffRows(before, after));
  return parts.flatMap(({ kind, lines }, index) => {
    if (kind === 'context') return around(lines, index === 0, index === parts.length - 1);
    const previous = parts[index - 1];
    if (kind === 'add') return previous?.kind === 'remove' ? [] : beside([], lines);
    const next = parts[index + 1];
    return beside(lines, next?.kind === 'add' ? next.lines : []);
  });
}

interface Part {
  kind: DiffRow['kind'];
  lines: string[];
}

function partsOf(rows: readonly DiffRow[]): Part[] {
  const parts: Part[] = [];
  for (const { kind, text } of rows) {
    const last = parts.at(-1);
    if (last?.kind === kind) last.lines.push(text);
    else parts.push({ kind, lines: [text] });
  }
  return parts;
}

function around(lines: readonly string[], isFirst: boolean, isLast: boolean): ChangeRow[] {
  if (lines.length <= 2 * CONTEXT_LINES + 1) return lines.map(context);
  return [
    ...(isFirst ? [] : lines.slice(0, CONTEXT_LINES)),
    LEFT_OUT,
    ...(isLast ? [] : lines.slice(-CONTEXT_LINES)),
  ].map(context);
}

const beside = (removed: readonly string[], added: readonly string[]): ChangeRow[] =>
  Array.from({ length: Math.max(removed.length, added.length) }, (_, line) => ({
    kind: 'change',
    left: removed[line] ?? null,
    right: added[line] ?? null,
  }));

const PREVIEW_LEAD_ROWS = 2;
const PREVIEW_LINE_BUDGET = 6;

/** The beginning of the change, for a card that is still folded. */
export function previewRowsOf(rows: readonly ChangeRow[]): ChangeRow[] {
  const first = rows.findIndex(({ kind }) => kind === 'change');
  const shown: ChangeRow[] = [];
  let lines = 0;
  for (const row of rows.slice(Math.max(0, first - PREVIEW_LEAD_ROWS))) {
    lines += row.kind === 'context' ? 1 : Number(row.left !== null) + Number(row.right !== null);
    if (lines > PREVIEW_LINE_BUDGET) break;
    shown.push(row);
  }
  return shown;
}

export function changeStat(rows: readonly ChangeRow[]): { added: number; removed: number } {
  const changes = rows.filter(({ kind }) => kind === 'change');
  return {
    added: changes.filter(({ right }) => right !== null).length,
    removed: changes.filter(({ left }) => left !== null).length,
  };
}
