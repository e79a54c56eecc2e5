/*
 * Creates, replaces or continues a file, either directly or as a proposal that waits for review.
 * Refusals are settled first. Then one attempt reads the text being replaced, checks it against
 * what the conversation last knew, and writes; retryStale wraps all three so that a repeated
 * attempt starts from a fresh base. At the end the known text is brought up to date, or the next
 * write would take this one for somebody else's change.
 */
import { isPagePath, z } from '@corvelane/protocol';
import { retryStale, staleSentence } from '@corvelane/protocol/ipc/retry-stale';
import { toolFamilyOn } from '@corvelane/protocol/model/agents/personas';
import { tool, type Tool } from 'ai';
import { ARTIFACT_LOADS } from '../../skills/built-in/index.ts';
import type { ToolContext } from '../context.ts';
import { normalizedWorkspacePath } from '../reach/access.ts';
import { partialReadRefusal, writeRefusal } from '../reach/refusals.ts';
import { checkpointNote, tellChange, writeText } from './change.ts';
import { filePath } from './input.ts';
import { draftText, isTruncated, writeBase } from './standing-text.ts';

const ARTIFACT_LINE =
  `- .html: an interactive artifact, one self-contained page. ${ARTIFACT_LOADS} A copy button works by calling ` +
  'navigator.clipboard.writeText inside its click handler.';

/**
 * The artifact line is left out for a persona without that tool family, so the model is not told
 * of a format that it is not offered.
 */
const descriptionFor = (artifacts: boolean): string =>
  [
    'Create or replace a file with its full content. The extension decides what is written:',
    '- .md: a knowledge-base page in Markdown.',
    ...(artifacts ? [ARTIFACT_LINE] : []),
    '- .docx: a document, rendered from Markdown.',
    '- .xlsx: a spreadsheet, from CSV-shaped rows; a cell starting with "=" becomes a real formula.',
    'When the content is larger than one reply, go on with `append: true`, which continues a file started earlier in ' +
      'this run. The reviewer always sees the whole assembled file.',
  ].join('\n');

export const writeFileTool = (context: ToolContext): Tool =>
  tool({
    description: descriptionFor(toolFamilyOn(context.persona, 'artifacts')),
    inputSchema: z.object({
      path: filePath(),
      content: z.string().describe('the full file content, or the next chunk when append is true'),
      append: z.boolean().optional().describe('continue the file this run already started instead of replacing it'),
    }),
    async execute({ path, content, append = false }, { toolCallId }) {
      const refused = await writeRefusal(context, path);
      if (refused) return refused;
      // Replacing a file after seeing only part of it would drop the rest unnoticed. Appending
      // keeps what is there, so it is let through. The path is normalized just as read_file does
      // when it fills this record.
      if (!append && context.partialReads.has(normalizedWorkspacePath(path))) return partialReadRefusal(path);
      const written = await retryStale(async () => {
        const { propose, text: basedOn } = await writeBase(context, path);
        // There are three outcomes: true ends the attempt with a sentence, an object carries the
        // older text on as knownText for a merge, and false means nothing has changed. A file that
        // does not exist yet has no basedOn and so nothing to compare.
        const changed = !append && basedOn !== undefined && (await changedMeanwhile(context, path, basedOn));
        if (changed === true) return staleSentence(path);
        const knownText = changed ? changed.from : undefined;
        const write = { path, content, append, propose, basedOn, knownText, toolCallId };
        // propose and basedOn leave with the result, so that what follows uses the values of the
        // attempt that succeeded. A stale outcome is a plain string, which is how the next check
        // tells the two apart.
        return { ...(await writeText(context, write)), propose, basedOn };
      });
      if (typeof written === 'string') return written;
      const { checkpointId, bytes, propose, basedOn = '' } = written;
      // An append passes on both sides of the change, since the model may not know the earlier
      // part: with "ab" on file and "c" as content, before is "ab" and after is "abc". For a new
      // file, before is empty.
      noteWritten(context, path, append ? { before: basedOn, after: basedOn + content } : content);
      return tellChange(context, path, {
        propose,
        done: `Wrote ${path}${checkpointNote(checkpointId)}.`,
        proposed: `Proposed a write to ${path}${checkpointNote(checkpointId)}.`,
        more: append ? ` The file now holds ${bytes} characters.` : '',
      });
    },
  });

/** Whether others have changed a file since the conversation saw it: what it saw of a page, whose texts can be merged. */
async function changedMeanwhile(
  context: ToolContext,
  path: string,
  standing: string,
): Promise<boolean | { from: string }> {
  if (isPagePath(path)) return context.knownTexts.changed(path, standing);
  // read_file recorded the text as it is shown for reading, which can differ from the exact text
  // in standing although nobody touched the file. Like is therefore compared with like. Only pages
  // can be merged, so any difference here becomes true.
  const read = await draftText(context, path);
  // One that is too long to be read whole is known as the conversation wrote it.
  return Boolean(context.knownTexts.changed(path, isTruncated(read) ? standing : read));
}

/** A document that is made of a text reads differently from that text. */
const IS_RENDERED = /\.(docx|xlsx)$/i;

function noteWritten(
  { knownTexts }: ToolContext,
  path: string,
  text: string | { before: string; after: string },
): void {
  // Keeping the Markdown or the rows as the known text would make the next comparison with the
  // extracted text fail without anyone's change.
  if (IS_RENDERED.test(path)) knownTexts.forget(path);
  else if (typeof text === 'string') knownTexts.wrote(path, text);
  else knownTexts.edited(path, text.before, text.after);
}
