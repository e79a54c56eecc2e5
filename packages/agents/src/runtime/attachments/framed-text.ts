// How the model reads a file's text in a message, and the line that stands for a file it cannot be given.
import { firstPage } from '../../tools/texts/first-page.ts';
import type { TurnFile } from './turn-file.ts';

/**
 * The fixed locale gives "6,666" on every machine.
 */
const grouped = (count: number): string => count.toLocaleString('en-US');

/**
 * Only uploads carry a size: "text/plain, 8 bytes" for one, plain "text/markdown" for a mentioned
 * page.
 */
const typeAndSize = ({ part, size }: TurnFile): string =>
  size === undefined ? part.mediaType : `${part.mediaType}, ${grouped(size)} bytes`;

export const namedNote = (file: TurnFile, reason: string): string =>
  `[${file.label} file "${file.name}" (${typeAndSize(file)}) — ${reason}.]`;

function nounFor({ label, kind }: TurnFile): string {
  if (label === 'Attached') return kind === 'canvas' ? 'Attached canvas' : 'Attached file';
  if (kind === 'canvas') return 'Workspace canvas';
  return kind === 'markdown' ? 'Workspace page' : 'Workspace file';
}

/**
 * A mention is marked by its bare path, an upload by a prefix and its name.
 */
function delimiterFor({ label, kind, name }: TurnFile): string {
  if (label === 'Mentioned') return name;
  return `${kind === 'canvas' ? 'attached canvas' : 'attached file'}: ${name}`;
}

/** `address` is what `read_file` finds the file by. */
export function framed(file: TurnFile, body: string, address: string): string {
  const subject = `${nounFor(file)} "${file.name}" (${typeAndSize(file)})`;
  const delimiter = `--- ${delimiterFor(file)} ---`;
  const { text, to, total, cutLine, whole } = firstPage(body);
  // A whole text needs no closing line. A canvas is worded differently because only its text
  // elements are given.
  if (whole) {
    const verb = file.kind === 'canvas' ? 'Its text elements follow' : 'Complete content follows';
    return `${subject}. ${verb}; read it again with read_file("${address}").\n${delimiter}\n${text}`;
  }
  const counts = `${grouped(to)} of ${grouped(total)}`;
  const cut = cutLine === undefined ? '' : `, line ${cutLine} cut at one page`;
  // `to` is the last line shown, so 6,666 of 10,000 leads to start_line 6667. When `to` equals
  // `total`, the text was cut inside its last line and no line number leads on.
  const rest =
    to < total ? `read the rest with read_file("${address}", start_line ${to + 1})` : 'the rest is not on this message';
  // The counts stand before and after the text, so the end of a long page also says that it is not
  // the end of the file.
  return (
    `${subject}. First ${counts} lines follow${cut}; ${rest}.\n${delimiter}\n${text}\n\n` +
    `…[the first ${counts} lines${cut} — ${rest}]`
  );
}
