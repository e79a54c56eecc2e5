import { fetchFile } from './read-file.ts';

/** Where readers look for a document's beginning, and for the table of its parts. */
const START_BYTES = 1024;
const END_BYTES = 65_536;

/** Whether a file is a PDF from its beginning to its end. The web view's own reader stays dark where it is not. */
export async function isWholePdf(url: string, signal: AbortSignal): Promise<boolean> {
  const start = await fetchFile(url, signal, { range: `bytes=0-${START_BYTES - 1}` });
  const size = Number(start.headers.get('content-range')?.split('/')[1]);
  // Counted from the beginning: the browser lets no page ask another origin for "the last bytes".
  const end = await fetchFile(url, signal, { range: `bytes=${Math.max(0, size - END_BYTES)}-` });
  return (await start.text()).includes('%PDF-') && (await end.text()).includes('startxref');
}
