import type { ChangeSpec, EditorState, Line, TransactionSpec } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { headingMark } from './clear-formatting.ts';
import type { Edit } from './edit.ts';
import { ancestors, linesOf, treeUpTo } from './inline-formats.ts';

const editLines =
  (edit: (state: EditorState, lines: readonly Line[]) => readonly ChangeSpec[]): Edit =>
  (state): TransactionSpec | null => {
    const changes = state.changes(edit(state, linesOf(state, state.selection.main)));
    return changes.empty ? null : { changes, selection: state.selection.map(changes, 1) };
  };

/* ---------- headings ---------- */

export const toggleHeading = (level: number): Edit =>
  editLines((state, lines) => {
    const headings = new Set<number>();
    return lines.flatMap((line) => {
      const underlined = headingAt(state, line);
      if (!underlined?.name.startsWith('Setext')) return headLine(line, level);
      if (headings.has(underlined.from)) return [];
      headings.add(underlined.from);
      return headUnderlined(state, underlined, level);
    });
  });

function headLine({ from, text }: Line, level: number): ChangeSpec {
  const prefix = `${'#'.repeat(level)} `;
  const before = /^(#{1,6})\s+/.exec(text);
  if (!before) return { from, insert: prefix };
  return { from, to: from + before[0].length, insert: before[1]!.length === level ? '' : prefix };
}

function headUnderlined(state: EditorState, heading: SyntaxNode, level: number): ChangeSpec {
  if (heading.name.endsWith(String(level))) return headingMark(state, heading);
  const text = state.sliceDoc(heading.from, heading.lastChild!.from).trim();
  return { from: heading.from, to: heading.to, insert: `${'#'.repeat(level)} ${text.replace(/\s*\n\s*/g, ' ')}` };
}

/** The heading that a line belongs to. */
export function headingAt(state: EditorState, line: Line, tree = treeUpTo(state, line.to)): SyntaxNode | undefined {
  const start = line.from + line.text.length - line.text.trimStart().length;
  const node = tree.resolveInner(start, 1);
  return [...ancestors(node)].find(({ name }) => /^(?:ATX|Setext)Heading/.test(name));
}

/* ---------- lists and quotes ---------- */

interface LineKind {
  readonly prefix: string;
  readonly pattern: RegExp;
}

export const LINE_KINDS = {
  task: { prefix: '- [ ] ', pattern: /^(\s*)[-*+]\s+\[[ xX]\](?:\s+|$)/ },
  ul: { prefix: '- ', pattern: /^(\s*)[-*+]\s+(?!\[[ xX]\](?:\s|$))/ },
  ol: { prefix: '1. ', pattern: /^(\s*)\d+[.)]\s+/ },
  quote: { prefix: '> ', pattern: /^()> / },
} as const satisfies Record<string, LineKind>;

const LISTS: readonly LineKind[] = [LINE_KINDS.task, LINE_KINDS.ul, LINE_KINDS.ol];

/** Makes items or quotes of lines, or plain lines where all of them are. An item of another list changes its kind. */
export const toggleLines = (key: keyof typeof LINE_KINDS): Edit =>
  editLines((_state, lines) => {
    const kind: LineKind = LINE_KINDS[key];
    const remove = lines.every(({ text }) => kind.pattern.test(text));
    return lines.flatMap(({ from, text }) => {
      if (!remove && kind.pattern.test(text)) return [];
      const replaced = remove ? [kind] : LISTS.includes(kind) ? LISTS : [];
      const before = replaced.map(({ pattern }) => pattern.exec(text)).find((match) => match !== null);
      const indent = before?.[1]?.length ?? 0;
      return { from: from + indent, to: from + (before?.[0].length ?? 0), insert: remove ? '' : kind.prefix };
    });
  });
