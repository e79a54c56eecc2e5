import { normalizeImportSource, parseImportSource, type ImportSource } from '../import-source.ts';
import { existingLocalSourceFolder, resolveSubpath } from './bundle-files.ts';
import { archiveUrl, download } from './download.ts';
import { extract } from './extract.ts';
import { removeTempDir } from './temp-folders.ts';

/** What a person gave to import from, as a folder on this computer. */
export interface OpenSource {
  /** The one text under which it is known, however it was typed. */
  readonly source: string;
  readonly root: string;
  /** The folder was made for it, and goes with it. */
  readonly temp: boolean;
}

interface Opening<T> {
  /** The sources that can be fetched, for the sentence about all others. */
  readonly supported: string;
  readonly unpack?: typeof extract;
  /** Looks through the folder at which the source points. When it fails, nothing stays behind. */
  readonly find: (folder: string, parsed: ImportSource, opened: OpenSource) => Promise<T>;
}

export async function openSource<T>(
  typed: string,
  { supported, unpack = extract, find }: Opening<T>,
): Promise<OpenSource & { readonly found: T }> {
  const source = normalizeImportSource(typed);
  const parsed = parseImportSource(source);
  const temp = parsed.type !== 'local';
  const root = temp ? await fetchSource(parsed, supported, unpack) : await existingLocalSourceFolder(parsed);
  const opened = { source, root, temp };
  try {
    return { ...opened, found: await find(resolveSubpath(root, parsed.subpath), parsed, opened) };
  } catch (error) {
    await closeSource(opened);
    throw error;
  }
}

export async function closeSource({ root, temp }: Pick<OpenSource, 'root' | 'temp'>): Promise<void> {
  if (temp) await removeTempDir(root);
}

async function fetchSource(source: ImportSource, supported: string, unpack: typeof extract): Promise<string> {
  const address = await archiveUrl(source);
  if (address === null) throw new Error(`That source cannot be fetched without git. Supported: ${supported}`);
  return unpack(await download(address), address);
}
