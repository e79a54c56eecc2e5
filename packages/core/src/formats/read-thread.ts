// Reads the documents of other programs in a thread of its own: one from a stranger can take minutes, or all memory.
import { parentPort, workerData } from 'node:worker_threads';

/** Their libraries are large, and each is needed for few files. */
const READERS = {
  docx: async (bytes: Uint8Array) => (await import('./read-docx.ts')).extractDocx(bytes),
  spreadsheet: async (bytes: Uint8Array) => (await import('./read-sheet.ts')).extractSheet(bytes),
  pdf: async (bytes: Uint8Array) => (await import('./read-pdf.ts')).extractPdf(bytes),
};

export interface DocumentToRead {
  kind: keyof typeof READERS;
  bytes: Uint8Array;
  /** More of the text is not wanted. */
  length: number;
}

const { kind, bytes, length } = workerData as DocumentToRead;
parentPort!.postMessage((await READERS[kind](bytes)).slice(0, length));
