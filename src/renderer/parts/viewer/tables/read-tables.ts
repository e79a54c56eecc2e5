import { fetchFile, readBytes } from '../read-file.ts';
import { CSV_LIMIT } from './csv-limit.ts';
import type { Table, TableFile } from './tables.ts';

/** A workbook is packed, so only the whole file can be read. */
const LARGEST_WORKBOOK = 64 * 1024 * 1024;

export async function readTables(kind: TableFile['kind'], url: string, signal: AbortSignal): Promise<Table[]> {
  const response = await fetchFile(url, signal);
  const file = await readBytes(response, kind === 'csv' ? CSV_LIMIT : LARGEST_WORKBOOK);
  if (kind === 'spreadsheet' && file.truncated) throw new Error('the workbook is too large to show');
  return inWorker({ kind, tabs: /\.tsv$/i.test(url), ...file }, signal);
}

function inWorker(file: TableFile, signal: AbortSignal): Promise<Table[]> {
  const worker = new Worker(new URL('./read-tables.worker.ts', import.meta.url), { type: 'module' });
  return new Promise<Table[]>((resolve, reject) => {
    worker.addEventListener('message', ({ data }: MessageEvent<Table[]>) => resolve(data));
    worker.addEventListener('error', ({ message }) => reject(new Error(message)));
    signal.addEventListener('abort', () => reject(signal.reason as Error));
    worker.postMessage(file, [file.bytes]);
  }).finally(() => worker.terminate());
}
