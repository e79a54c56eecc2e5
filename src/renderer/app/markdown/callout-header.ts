import type { EditorState } from '@codemirror/state';

export interface CalloutHeader {
  /** In lower case. */
  readonly type: string;
  /** "-" for one that starts folded, "+" for one that can be folded. */
  readonly fold?: '-' | '+';
  /** How much of the line stands before the title. */
  readonly length: number;
}

const HEADER = /^>\s*\[!([\w-]+)\]([-+]?)\s?/;

/** What makes a quote a callout, on its first line. */
export function calloutHeader(line: string): CalloutHeader | null {
  const [{ length } = '', type, fold] = HEADER.exec(line) ?? [];
  return type ? { type: type.toLowerCase(), ...(fold && { fold: fold as '-' | '+' }), length } : null;
}

export const calloutAt = ({ doc }: EditorState, quote: number): CalloutHeader | null =>
  calloutHeader(doc.lineAt(quote).text);
