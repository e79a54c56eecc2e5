import mime from 'mime';
import { isCanvasPath } from '../model/paths/paths.ts';

/** The media type that a file's name stands for. */
export function mediaTypeFor(name: string): string {
  if (isCanvasPath(name)) return 'application/json';
  // Without a folder before it, a bare name such as "png" would count as an extension.
  return mime.getType(`/${name}`) ?? 'application/octet-stream';
}
