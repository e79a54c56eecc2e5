// Reads tables beside the window, which a large one would hold for seconds.
import { readCsv } from './read-csv.ts';
import { readWorkbook } from './read-workbook.ts';
import type { Table, TableFile } from './tables.ts';

addEventListener('message', ({ data }: MessageEvent<TableFile>) => {
  const tables: Table[] = data.kind === 'csv' ? readCsv(data) : readWorkbook(data.bytes);
  postMessage(tables);
});
