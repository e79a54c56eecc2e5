// A folder's own page is the page directly inside it that carries the folder's name.
import { isPagePath, MD_EXTENSION, schemeRelative, withoutTrailingSlash } from './paths.ts';

/** The folder's own name; a scheme's root has none. */
export const folderName = (folder: string): string => schemeRelative(withoutTrailingSlash(folder)).split('/').at(-1)!;

export const folderPagePath = (folder: string): string => carriedFolderPagePath(folder, folder);

/** Where a folder's page stands after its folder moved and before the page takes the new folder's name. */
export const carriedFolderPagePath = (oldFolder: string, newFolder: string): string =>
  `${withoutTrailingSlash(newFolder)}/${folderName(oldFolder)}${MD_EXTENSION}`;

/** The folder whose own page this is. */
export function folderOfPage(path: string): string | undefined {
  const slash = path.lastIndexOf('/');
  if (slash < 0 || !isPagePath(path)) return undefined;
  const folder = path.slice(0, slash);
  return folderName(folder) && folderPagePath(folder) === path ? folder : undefined;
}
