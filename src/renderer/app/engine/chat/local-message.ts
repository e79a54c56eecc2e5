import { cvlAssetUrl, type ThreadMessage } from '@corvelane/protocol';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';

/** What the person sent, shown until the engine's own record of it arrives. */
export function localMessage(
  id: string,
  prompt: string,
  paths: readonly string[],
  attachments: readonly { file: File; url: string }[],
): ThreadMessage {
  return {
    id,
    role: 'user',
    metadata: { at: new Date().toISOString() },
    parts: [
      ...attachments.map(({ file, url }) => ({
        type: 'file',
        mediaType: file.type || mediaTypeFor(file.name),
        filename: file.name,
        url,
      })),
      ...paths.map((path) => ({
        type: 'file',
        mediaType: mediaTypeFor(path),
        filename: path,
        url: cvlAssetUrl(path),
      })),
      { type: 'text', text: prompt },
    ],
  };
}
