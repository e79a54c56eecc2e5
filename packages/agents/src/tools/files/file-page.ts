// The page of a text that a read answers with, and the line that says where to go on.
import { linesOf, pageOf, READ_PAGE_CHARS, type LineRange, type TextPage } from '../texts/first-page.ts';

interface AnsweredPage {
  readonly text: string;
  /** Whether a part of the text stays unread. Absent: the text has no such lines. */
  readonly partial?: boolean;
}

type Answer = (text: string, path: string, range?: LineRange) => AnsweredPage;

const pageWith =
  (opening: string, closing = ''): Answer =>
  (text, path, range = {}) => {
    if (text === '' && range.from === undefined) return { text, partial: false };
    const total = linesOf(text).length;
    if ((range.from ?? 1) > total) return { text: `${path} has ${total} lines.` };
    const page = pageOf(text, range);
    const lines = `${page.from}-${page.to} of ${total}.`;
    if (page.to < total || page.cutLine !== undefined) {
      return { text: `${page.text}\n\n${opening} ${lines}${continuationOf(page)}${closing}`, partial: true };
    }
    return { text: page.from > 1 ? `${page.text}\n\nLines ${lines}` : page.text, partial: false };
  };

/** What is left of a cut line is never shown. */
function continuationOf({ cutLine, to, total }: TextPage): string {
  const onwards = to < total ? ` Continue with start_line=${to + 1}.` : '';
  if (cutLine === undefined) return onwards;
  return ` Line ${cutLine} is longer than one page and comes cut at ${READ_PAGE_CHARS} characters.${onwards}`;
}

/** One page of a workspace file. */
export const filePage = pageWith(
  'Partial read: lines',
  ' Do not write this back with write_file; change the file with edit_file.',
);
export const attachmentPage = pageWith('Partial read: lines');
export const resultPage = pageWith('Lines');
