type OfficeTarget = 'docx' | 'xlsx';

/** The office format that a path's text is kept in, if any. */
export function officeTargetFor(path: string): OfficeTarget | null {
  const [, target] = /\.(docx|xlsx)$/i.exec(path) ?? [];
  return target ? (target.toLowerCase() as OfficeTarget) : null;
}

/** Makes a document from its text: Markdown for a word processor, CSV for a spreadsheet. */
export async function renderOffice(target: OfficeTarget, text: string): Promise<Uint8Array> {
  if (target === 'docx') return (await import('./write-docx.ts')).renderDocx(text);
  return (await import('./write-xlsx.ts')).renderXlsx(text);
}
