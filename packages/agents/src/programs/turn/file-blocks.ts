// What the person attached or mentioned, as a program's prompt can hold it.
import type { ContentBlock, PromptCapabilities } from '@agentclientprotocol/sdk';
import { isObject, type ThreadMessage } from '@corvelane/protocol';
import { parseAttachmentUrl, workspacePathOf } from '@corvelane/protocol/model/threads/attachments';
import type { FileUIPart } from 'ai';
import { downloadFor } from '../../runtime/attachments/download.ts';
import { resolveFileParts } from '../../runtime/attachments/resolve.ts';
import type { FileSource } from '../../runtime/attachments/turn-file.ts';
import { isTextPart } from '../../threads/messages/messages.ts';

/** Warns of each file that the program cannot be given. */
export async function fileBlocks(
  message: ThreadMessage,
  files: FileSource,
  takes: PromptCapabilities,
): Promise<ContentBlock[]> {
  // Programs are given other documents as text, whatever their models might read.
  const [resolved] = await resolveFileParts({ ...files, inputs: ['text', 'image'] }, [message]);
  // Parts are matched to their resolved form by index, and `Promise.all` keeps their order, so
  // blocks follow the message however long each download takes.
  const blocks = await Promise.all(
    message.parts.map(async (part, index) => {
      if (!isFilePart(part)) return [];
      const block = await blockOf(part, resolved?.parts[index], files, takes);
      // A string is the reason for leaving the file out, and only this file is dropped.
      if (typeof block !== 'string') return [block];
      files.warn(`"${part.filename ?? part.url}" was left out: ${block}`);
      return [];
    }),
  );
  return blocks.flat();
}

const isFilePart = (part: unknown): part is FileUIPart => isObject(part) && part['type'] === 'file';

/** The block, or why there is none. */
async function blockOf(
  part: FileUIPart,
  resolved: unknown,
  files: FileSource,
  { embeddedContext, image }: PromptCapabilities,
): Promise<ContentBlock | string> {
  // Resolved text wins over the media type: the original type is not looked at, and the block is
  // marked `text/plain`.
  if (isTextPart(resolved)) {
    if (!embeddedContext) return 'this agent takes no attached text.';
    return { type: 'resource', resource: { uri: uriFor(part), mimeType: 'text/plain', text: resolved.text } };
  }
  const { mediaType: mimeType, url } = part;
  // Reached only by files that did not resolve to text, so an `application/pdf` among them is
  // refused even where images are taken.
  if (!mimeType.startsWith('image/')) return 'this agent takes no file of that kind.';
  if (!image) return 'this agent cannot view images.';
  const [download] = await downloadFor(files)([{ url: new URL(url) }]);
  if (!download) return 'its bytes could not be read.';
  return { type: 'image', data: Buffer.from(download.data).toString('base64'), mimeType };
}

function uriFor({ url, filename = 'attachment' }: FileUIPart): string {
  return `cvl://${workspacePathOf(url) ?? parseAttachmentUrl(url)?.fileId ?? filename}`;
}
