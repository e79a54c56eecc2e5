import { fetchFile } from './read-file.ts';

/** Where readers look for a document's beginning, and for the table of its parts. */
const START_BYTES = 1024;
const END_BYTES = 65_536;

/** Whether a file is a PDF from its beginning to its end. The web view's own reader stays dark where it is not. */
export async function isWholePdf(url: string, signal: AbortSignal): Promise<boolean> {
  const part = async (range: string): Promise<string> =>
    (await fetchFile(url, signal, { range: `bytes=${range}` })).text();
  const [start, end] = await Promise.all([part(`0-${START_BYTES - 1}`), part(`-${END_BYTES}`)]);
  return start.includes('%PDF-') && end.includes('startxref');
}
