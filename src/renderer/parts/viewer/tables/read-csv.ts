import { readableText } from '@corvelane/protocol/util/file-text';
import Papa from 'papaparse';
import { asTable, type Table, type TableFile } from './tables.ts';

export function readCsv({ bytes, tabs, truncated }: Omit<TableFile, 'kind'>): Table[] {
  const { data } = Papa.parse<string[]>(readableText(new Uint8Array(bytes), truncated).trim(), {
    skipEmptyLines: true,
    ...(tabs && { delimiter: '\t' }),
  });
  // The cut goes through a row.
  return [asTable('', truncated ? data.slice(0, -1) : data, truncated ? '8 MB' : undefined)];
}
