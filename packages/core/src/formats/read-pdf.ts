import { extractText } from 'unpdf';

export async function extractPdf(bytes: Uint8Array): Promise<string> {
  // The reader takes the bytes over and leaves the caller's array empty, so it gets its own.
  const { text } = await extractText({ data: Uint8Array.from(bytes), verbosity: 0 });
  return text.join('\n\n');
}
