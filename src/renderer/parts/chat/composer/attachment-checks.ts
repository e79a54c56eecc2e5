import { MAX_ATTACHMENT_NAME, MAX_ATTACHMENTS, maxBytesFor } from '@corvelane/protocol/model/threads/attachment-limits';
import { type ModelInput, modelReads } from '@corvelane/protocol/model/agents/models';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';

// What a message can carry, told in one sentence for each file that it cannot.

/** What the model that will answer can read; `inputs` is null when nothing is known. */
export interface ReadingModel {
  label: string;
  inputs: readonly ModelInput[] | null;
}

export const TOO_MANY_FILES = `No more than ${MAX_ATTACHMENTS} files per message.`;

export const fileMediaType = (file: File): string => file.type || mediaTypeFor(file.name);

const sameFile = (a: File, b: File): boolean =>
  a.name === b.name && a.size === b.size && a.lastModified === b.lastModified;

export function fileRefusal(file: File, held: readonly File[], model: ReadingModel): string | null {
  const name = `"${file.name}"`;
  const limit = maxBytesFor(file.name);
  if (file.size > limit) return `${name} is over ${limit / 1024 / 1024} MB. Attach a smaller file.`;
  if (file.name.length > MAX_ATTACHMENT_NAME) {
    return `${name} has a name over ${MAX_ATTACHMENT_NAME} characters. Rename it and attach again.`;
  }
  if (held.some((other) => sameFile(file, other))) return `${name} is already attached.`;
  const unread = modelRefusal(fileMediaType(file), model);
  return unread && `${unread} Pick another model or remove the file.`;
}

export function modelRefusal(mediaType: string, { label, inputs }: ReadingModel): string | null {
  const refuses = (input: ModelInput): boolean => modelReads(inputs ?? undefined, input) === false;
  if (mediaType.startsWith('image/') && refuses('image')) return `${label} cannot view images.`;
  return mediaType === 'application/pdf' && refuses('pdf') ? `${label} cannot read PDFs.` : null;
}

/** Why a message with such files cannot go. */
export function unreadableFilesNote(names: readonly string[], { label }: ReadingModel): string | null {
  if (!names.length) return null;
  const quoted = names.map((name) => `"${name}"`).join(', ');
  return `${label} cannot read ${quoted}. Pick another model or remove ${names.length > 1 ? 'them' : 'it'}.`;
}
