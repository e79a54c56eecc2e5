import { extname } from 'node:path';

/** What the interface is made of. A start needs no more, and so does not wait for the table of all types. */
const INTERFACE_TYPES: ReadonlyMap<string, string> = new Map([
  ['.html', 'text/html'],
  ['.js', 'text/javascript'],
  ['.css', 'text/css'],
  ['.svg', 'image/svg+xml'],
  ['.woff2', 'font/woff2'],
]);

/** Files of the application and of workspaces are UTF-8; a frame would guess something older. */
export async function contentType(path: string): Promise<string> {
  const type =
    INTERFACE_TYPES.get(extname(path)) ?? (await import('@corvelane/protocol/util/media-type')).mediaTypeFor(path);
  return type.startsWith('text/') ? `${type}; charset=utf-8` : type;
}
