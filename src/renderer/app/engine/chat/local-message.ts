import { cvlAssetUrl, type ThreadMessage } from '@corvelane/protocol';

/**
 * What the person sent, shown until the engine's own record of it arrives. The transcript finds a missing media type by
 * the file's name, which keeps the table of types out of the window's start.
 */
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
        mediaType: file.type,
        filename: file.name,
        url,
      })),
      ...paths.map((path) => ({
        type: 'file',
        filename: path,
        url: cvlAssetUrl(path),
      })),
      { type: 'text', text: prompt },
    ],
  };
}
