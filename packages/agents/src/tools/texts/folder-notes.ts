import {
  ancestorFolders,
  folderPagePath,
  isMachineryPath,
  withoutTrailingSlash,
  type FolderNotes,
} from '@corvelane/protocol';
import type { ToolContext } from '../context.ts';

type Reader = Pick<ToolContext, 'engine' | 'seenFolderNotes'>;

/** What the folders above a file want agents to know. */
export const folderNotesText = (notes: readonly FolderNotes[]): string =>
  notes
    .map(({ folder, notes: text }) => `Notes for agents apply to ${folder}/ (from ${folderPagePath(folder)}):\n${text}`)
    .join('\n\n');

/** The same, without what the conversation was told before; from then on it counts as told. */
export async function unseenFolderNotes({ engine, seenFolderNotes: seen }: Reader, path: string): Promise<string> {
  if (isMachineryPath(path) || ancestorFolders(path).every((folder) => seen.has(folder))) return '';
  const { notes } = await engine['folder.agentNotes']({ path });
  const unseen = notes.filter(({ folder }) => !seen.has(folder));
  for (const { folder } of unseen) seen.add(folder);
  return folderNotesText(unseen);
}

/** Those of the folder itself are among them. */
export const unseenNotesInFolder = (reader: Reader, folder: string): Promise<string> =>
  unseenFolderNotes(reader, `${withoutTrailingSlash(folder)}/*`);

export const withNotes = (text: string, notes: string): string => (notes ? `${text}\n\n${notes}` : text);
