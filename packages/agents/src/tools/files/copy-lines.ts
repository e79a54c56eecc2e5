/*
 * Reads the source text, cuts out the wanted lines and writes them into the destination through
 * `writeText`, so the copied text never passes through the model. The checks run before the single
 * write: range order, read and write permission, the range against the source, then the insertion
 * point against the destination. `linesIn` answers with a number instead of text when the range
 * starts too far down, and `inserted` joins the two texts line by line.
 */
import { namespaceOf, z } from '@corvelane/protocol';
import { tool, type Tool } from 'ai';
import { nodeAt } from '../../workspace-tree.ts';
import type { ToolContext } from '../context.ts';
import { readRefusal, writeRefusal } from '../reach/refusals.ts';
import { linesOf, type LineRange } from '../texts/first-page.ts';
import { checkpointNote, tellChange, writeText } from './change.ts';
import { filePath, lineRange, wrongWay } from './input.ts';
import { draftText, exactText, writeBase } from './standing-text.ts';

export const copyLinesTool = (context: ToolContext): Tool =>
  tool({
    description:
      'Copy text from one workspace file into another without retyping it: the whole file, or the lines start_line to ' +
      'end_line. A missing destination is created with the text; an existing one receives it after insert_after_line, ' +
      'or at its end. read_file with line_numbers finds the lines.',
    inputSchema: z.object({
      from: filePath(),
      to: filePath(),
      ...lineRange,
      insert_after_line: z
        .int()
        .min(0)
        .optional()
        .describe('line of the destination to insert after; 0 is the top; default is the end'),
    }),
    async execute({ from, to, start_line, end_line, insert_after_line: after }, { toolCallId }) {
      const range = { from: start_line, to: end_line };
      const refused = wrongWay(range) ?? (await readRefusal(context, from)) ?? (await writeRefusal(context, to));
      if (refused) return refused;
      const copied = linesIn(await draftText(context, from, exactText), range);
      if (typeof copied === 'number') return `${from} has ${copied} lines.`;

      const { propose, text: basedOn } = await writeBase(context, to);
      // No text can mean a missing file, which may be created, or something in the tree without
      // text, such as a folder, which must not be written over.
      if (basedOn === undefined && (await standsInTree(context, to))) {
        return `${to} exists but has no text to insert into.`;
      }
      // A missing destination is exempt, so copying an empty file still creates an empty one.
      if (basedOn !== undefined && copied.text === '') return `${from} is empty; nothing to copy.`;
      const total = linesOf(basedOn ?? '').length;
      if (basedOn !== undefined && after !== undefined && after > total) return `${to} has ${total} lines.`;

      // An empty destination takes the copied text as it is; `inserted` would drop the line end of
      // the copy, since an empty text has none to keep.
      const content = basedOn ? inserted(basedOn, copied.text, after ?? total) : copied.text;
      const { checkpointId } = await writeText(context, { path: to, content, propose, basedOn, toolCallId });
      if (basedOn !== undefined) context.knownTexts.edited(to, basedOn, content);
      const what = `${copied.lines}${from} to ${to}${checkpointNote(checkpointId)}`;
      return tellChange(context, to, { propose, done: `Copied ${what}.`, proposed: `Proposed copying ${what}.` });
    },
  });

/** The wanted lines and how they are named, or how many lines there are when the range begins behind them. */
function linesIn(text: string, range: LineRange): { text: string; lines: string } | number {
  if (range.from === undefined && range.to === undefined) return { text, lines: '' };
  const lines = linesOf(text);
  const from = range.from ?? 1;
  if (from > lines.length) return lines.length;
  const to = Math.min(range.to ?? Infinity, lines.length);
  const whole = from === 1 && to === lines.length;
  return { text: whole ? text : lines.slice(from - 1, to).join('\n'), lines: `lines ${from}-${to} of ` };
}

/** The text keeps the line end at its end, or the lack of one. */
function inserted(text: string, copied: string, after: number): string {
  const lines = linesOf(text);
  // With "a\nb\n", a copy of "2\n3" and `after` 0, the result is "2\n3\na\nb\n".
  const joined = lines.toSpliced(after, 0, ...linesOf(copied)).join('\n');
  return text.endsWith('\n') ? `${joined}\n` : joined;
}

async function standsInTree({ engine }: ToolContext, path: string): Promise<boolean> {
  const { tree } = await engine['workspace.tree']({ namespace: namespaceOf(path) });
  return nodeAt(tree, path) !== undefined;
}
