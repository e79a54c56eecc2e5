/*
 * Gives a model the text of a workspace file, a stored tool result or an attached file, one page
 * or line range at a time. The start of the path picks the reader, and problems come back as
 * sentences that the model can act on. Only workspace files go through readRefusal and leave
 * traces in the context: their folder among the sources, and whether they were seen whole.
 * write_file later relies on those traces to decide whether it may replace a file.
 */
import { parentPathOf, z } from '@corvelane/protocol';
import { ATTACHMENT_SCHEME, parseAttachmentUrl } from '@corvelane/protocol/model/threads/attachments';
import { tool, type Tool } from 'ai';
import type { ToolContext } from '../context.ts';
import { normalizedWorkspacePath } from '../reach/access.ts';
import { readRefusal } from '../reach/refusals.ts';
import type { LineRange } from '../texts/first-page.ts';
import { unseenFolderNotes, withNotes } from '../texts/folder-notes.ts';
import { attachmentPage, filePage, resultPage } from './file-page.ts';
import { filePath, lineRange, wrongWay } from './input.ts';
import { draftText, isTruncated } from './standing-text.ts';

const RESULT_PREFIX = 'result://';

export const readFileTool = (context: ToolContext): Tool =>
  tool({
    description:
      'Read any workspace file as text, or a stored result at result://<toolCallId>. Markdown, HTML, CSV and code come ' +
      'back verbatim, .docx, .xlsx and .pdf as extracted plain text. Read a file before you edit it, unless you have ' +
      'just written it. A long file comes back a page at a time, and the page says where to continue; start_line and ' +
      'end_line read a range. A file attached to the conversation is read by the cvl-attachment:// address shown in ' +
      'the message.',
    inputSchema: z.object({
      path: filePath(', result://<toolCallId>, or an attached file’s cvl-attachment:// address'),
      ...lineRange,
      line_numbers: z.boolean().optional().describe('prefix every returned line with its number and a tab'),
    }),
    async execute({ path, start_line: from, end_line: to, line_numbers: numbered }) {
      const range: LineRange = { from, to, numbered };
      const backward = wrongWay(range);
      if (backward) return backward;
      // Both schemes are sorted out before readRefusal, which judges workspace paths. A refusal is
      // a text, so the file is opened only where there is none.
      if (path.startsWith(RESULT_PREFIX)) return readResult(context, path, range);
      if (path.startsWith(ATTACHMENT_SCHEME)) return readAttachment(context, path, range);
      return (await readRefusal(context, path)) ?? readWorkspaceFile(context, path, range);
    },
  });

async function readResult(context: ToolContext, path: string, range: LineRange): Promise<string> {
  const id = path.slice(RESULT_PREFIX.length);
  // An id with any other character, or an empty one, never reaches the store and gets the same
  // answer as an unknown id.
  const text = /^[\w-]+$/.test(id) ? await context.readResult(id) : null;
  return text === null ? `No stored result ${id} in this conversation.` : resultPage(text, path, range).text;
}

async function readAttachment(context: ToolContext, path: string, range: LineRange): Promise<string> {
  const attached = parseAttachmentUrl(path);
  // An address that cannot be parsed and one from another conversation both count as not found, so
  // the answer does not tell them apart.
  const read =
    attached?.threadId === context.threadId
      ? await context.readAttachmentText(attached.fileId)
      : { failure: 'not found' as const };
  if ('text' in read) return attachmentPage(read.text, path, range).text;
  return read.failure === 'not found'
    ? `No attachment ${path} in this conversation.`
    : `The attachment ${path} has no text to read.`;
}

async function readWorkspaceFile(context: ToolContext, path: string, range: LineRange): Promise<string> {
  const page = await workspacePage(context, path, range);
  // The page comes first: if reading it throws, no folder notes are looked up.
  return withNotes(page, await unseenFolderNotes(context, path));
}

/** One page of a file that the turn may read. The turn remembers what it has seen of it. */
export async function workspacePage(
  context: ToolContext,
  path: string,
  range: LineRange,
  shownAs = path,
): Promise<string> {
  const text = await draftText(context, path);
  // shownAs changes only the name that the page is given. The records below go by the real path.
  const page = filePage(text, shownAs, range);
  context.sources.add(parentPathOf(path));
  if (page.partial !== undefined) {
    // A page may reach the last line of a text that the engine had cut, so a truncated text still
    // counts as read in part. Where partial is undefined, both records stay as they were.
    const book = page.partial || isTruncated(text) ? 'add' : 'delete';
    context.partialReads[book](normalizedWorkspacePath(path));
    // The whole text is remembered, not the page, because write_file compares whole texts to find
    // out whether somebody else has changed the file.
    if (book === 'delete') context.knownTexts.read(path, text);
  }
  return page.text;
}
