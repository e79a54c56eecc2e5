// Puts in place of each stored file part what the model of this turn can take: the file, its text, or a line about it.
import { isMachineryPath, isMemoryPath, isObject, type ThreadMessage } from '@corvelane/protocol';
import { modelReads } from '@corvelane/protocol/model/agents/models';
import { MAX_ATTACHMENT_BYTES } from '@corvelane/protocol/model/threads/attachment-limits';
import { parseAttachmentUrl, workspacePathOf } from '@corvelane/protocol/model/threads/attachments';
import { reasonOf } from '@corvelane/storage';
import type { FileUIPart } from 'ai';
import { assertNoLink } from '../../tools/reach/refusals.ts';
import { folderNotesText } from '../../tools/texts/folder-notes.ts';
import { canvasBody, readAttachmentText } from './attachment-text.ts';
import { framed, namedNote } from './framed-text.ts';
import { hasNoText, kindOf, type FileSource, type TurnFile } from './turn-file.ts';

type Resolved = FileUIPart | { type: 'text'; text: string };
const asText = (text: string): Resolved => ({ type: 'text', text });

/**
 * Stored parts are untyped, so the fields used later are checked here. Anything else passes
 * through unchanged.
 */
const isFilePart = (part: unknown): part is FileUIPart =>
  isObject(part) && part.type === 'file' && typeof part.url === 'string' && typeof part.mediaType === 'string';

export const resolveFileParts = (source: FileSource, messages: readonly ThreadMessage[]): Promise<ThreadMessage[]> =>
  Promise.all(
    messages.map(async (message) => {
      // Messages without files, and those of other roles, are returned as the same object. The
      // rest are copied, so the stored conversation is never changed.
      if (message.role !== 'user' || !message.parts.some(isFilePart)) return message;
      const parts = message.parts.map((part) => (isFilePart(part) ? resolvedOnce(source, part) : part));
      return { ...message, parts: await Promise.all(parts) };
    }),
  );

/** Every request of a turn sends the whole conversation, and each file is read for the first of them alone. */
function resolvedOnce(source: FileSource, part: FileUIPart): Promise<unknown> {
  const { resolved } = source;
  const known = resolved.get(part.url);
  if (known) return known;
  const pending = resolvePart(source, part);
  // The promise is stored before it settles, so two parts with the same address share one read
  // even when they are resolved side by side.
  resolved.set(part.url, pending);
  // A rejected promise is forgotten, so the next request tries again, while the caller still gets
  // the rejection. Failures that became a line of text stay for the turn, which also keeps their
  // warning from being repeated.
  pending.catch(() => resolved.delete(part.url));
  return pending;
}

async function resolvePart(source: FileSource, part: FileUIPart): Promise<Resolved> {
  const attached = parseAttachmentUrl(part.url);
  if (attached && attached.threadId !== source.threadId) {
    return asText(`[Attached file "${part.filename ?? ''}" belongs to another conversation.]`);
  }
  if (attached) return resolveUpload(source, part, attached.fileId);
  const path = workspacePathOf(part.url);
  // An address that is neither an upload nor a workspace path leaves the part as it was.
  return path === null ? part : resolveMention(source, part, path);
}

async function resolveUpload(source: FileSource, part: FileUIPart, fileId: string): Promise<Resolved> {
  const name = part.filename ?? fileId;
  const kind = kindOf(name, part.mediaType);
  let file: TurnFile = { part, name, kind, label: 'Attached' };
  try {
    // Asked first because it tells a missing file from an unreadable one and gives the size for
    // the note, all before any content is read.
    const size = await source.store.fileSize(source.threadId, fileId);
    if (size === null) return unread(source, file, 'not found', `not found (${fileId})`);
    file = { ...file, size };
    // A file that the model takes as it is goes no further here; downloadFor loads its bytes
    // later.
    const decided = nativeOrNamed(source, file);
    if (decided) return decided;
    const read = await readAttachmentText(source, { fileId, name, kind });
    if ('failure' in read) return unread(source, file, read.failure, `${read.failure} (${fileId})`);
    return asText(framed(file, read.text, part.url));
  } catch (error) {
    // One bad file becomes a line instead of failing the turn. The person is told the real reason,
    // the model only a short word for it.
    return unread(source, file, failureOf(file), reasonOf(error));
  }
}

async function resolveMention(source: FileSource, part: FileUIPart, path: string): Promise<Resolved> {
  // Checked before anything is read, and without a warning.
  if (isMemoryPath(path)) {
    return asText('[A mentioned memory page was left out — memory is reached through the memory tools.]');
  }
  const file: TurnFile = { part, name: path, kind: kindOf(path, part.mediaType), label: 'Mentioned' };
  // A mentioned picture is passed on without a look at whether it exists. That shows when
  // downloadFor reads it.
  const decided = nativeOrNamed(source, file);
  if (decided) return decided;
  try {
    const text = framed(file, await mentionedText(source, file), path);
    // Comes after the page itself, so a page that cannot be read does not mark its folders as
    // seen.
    const notes = await folderNotes(source, path);
    return asText(notes ? `${text}\n\n${notes}` : text);
  } catch (error) {
    return unread(source, file, failureOf(file), reasonOf(error));
  }
}

async function mentionedText({ engine }: FileSource, { name: path, kind }: TurnFile): Promise<string> {
  // Has to come before all three reads below, as each of them opens the path.
  await assertNoLink({ engine }, path);
  if (kind === 'markdown') return (await engine['page.read']({ path })).markdown;
  if (kind === 'canvas') return canvasBody((await engine['file.read']({ path })).bytes);
  return (await engine['file.extract']({ path })).text;
}

async function folderNotes({ engine, seenFolderNotes }: FileSource, path: string): Promise<string> {
  if (isMachineryPath(path)) return '';
  const { notes } = await engine['folder.agentNotes']({ path });
  // The set belongs to the source, so whoever shares it can tell which folders' notes the model
  // already has.
  for (const { folder } of notes) seenFolderNotes.add(folder);
  return folderNotesText(notes);
}

/** Decides about files that are not read as text. */
function nativeOrNamed({ inputs }: FileSource, file: TurnFile): Resolved | null {
  const { part, name, kind, label } = file;
  if (kind === 'image') {
    // Only a clear false counts. With unknown inputs the file is passed on.
    if (modelReads(inputs, 'image') !== false) return part;
    return asText(`[${label} image "${name}" — this model cannot view images.]`);
  }
  // A PDF that the model cannot take falls through to null and is read as text, unlike an image,
  // which has no such way out.
  if (kind === 'pdf' && modelReads(inputs, 'pdf') !== false) return part;
  return hasNoText(kind) ? asText(namedNote(file, 'there is no text to read')) : null;
}

function unread(source: FileSource, file: TurnFile, failure: string, detail: string): Resolved {
  source.warn(`attachment "${file.name}": ${detail}`);
  return asText(namedNote(file, `it could not be read (${failure})`));
}

/**
 * Mentions have no size and count as 0, so "too large" is said of uploads alone. A file of exactly
 * the limit is "unreadable".
 */
function failureOf({ kind, size = 0 }: TurnFile): string {
  if (hasNoText(kind)) return 'unsupported';
  return size > MAX_ATTACHMENT_BYTES ? 'too large' : 'unreadable';
}
