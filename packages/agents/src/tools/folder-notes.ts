import { folderPagePath, type FolderNotes } from '@corvelane/protocol';

/** What the folders above a file want agents to know. */
export const folderNotesText = (notes: readonly FolderNotes[]): string =>
  notes
    .map(({ folder, notes: text }) => `Notes for agents apply to ${folder}/ (from ${folderPagePath(folder)}):\n${text}`)
    .join('\n\n');
