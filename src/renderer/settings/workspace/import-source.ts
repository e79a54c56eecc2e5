import type { ImportKind } from '@corvelane/protocol';

const NAMES: Readonly<Record<ImportKind, string>> = {
  obsidian: 'an Obsidian vault',
  logseq: 'a Logseq graph',
  notion: 'a Notion export',
  markdown: 'a folder of notes',
};

export const importSourceName = (kind: ImportKind): string => NAMES[kind];

/** The folder that an import goes into unless the person names another: that of the source, on any system. */
export const importFolderFor = (source: string): string =>
  source
    .split(/[/\\]/)
    .findLast((part) => part !== '')
    ?.replace(/\.zip$/i, '') || 'Imported';
