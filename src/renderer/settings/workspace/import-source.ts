/** The folder that an import goes into unless the person names another: that of the source, on any system. */
export const importFolderFor = (source: string): string =>
  source
    .split(/[/\\]/)
    .findLast((part) => part !== '')
    ?.replace(/\.zip$/i, '') || 'Imported';
