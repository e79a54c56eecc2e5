import { nameAt } from '@corvelane/protocol';
import { isText } from './is-text.ts';
import { officeTargetFor } from './office.ts';

/** Formats that can be read here, or shown, but not made from text. */
const UNWRITABLE: ReadonlySet<string> = new Set(
  (
    'pptx pdf ppt doc xls key pages numbers odt ods odp epub mobi rtf png jpg jpeg gif webp avif bmp ico ' +
    'mp4 webm mov mp3 wav zip psd sketch fig'
  ).split(' '),
);

/** Why a text cannot be written to a path, judged by its name; nothing when it can. */
export function unwritableReason(path: string): string | null {
  const name = nameAt(path);
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
  if (!UNWRITABLE.has(extension)) return null;
  return (
    `.${extension} files cannot be written — the app reads them but has no way to author one. ` +
    'Write the content as .md, .docx or .xlsx instead.'
  );
}

/** Why a text must not replace what a file holds now: nothing would keep bytes that are no text. */
export function irreplaceableReason(path: string, current: Uint8Array): string | null {
  if (officeTargetFor(path) || isText(current)) return null;
  return `${path} holds data that is not text, so a text cannot replace it. Write to another name instead.`;
}
