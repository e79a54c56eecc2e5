import { childPathOf, MD_EXTENSION, parentPathOf, safeFileName, withoutPageExtension } from '@corvelane/protocol';

/** Where a page or folder goes under a typed name; null when nothing is left of the name once it is made safe. */
export function renamedPath(path: string, kind: 'page' | 'folder', typed: string): string | null {
  try {
    const name = safeFileName(typed.trim());
    return childPathOf(parentPathOf(path), kind === 'page' ? withoutPageExtension(name) + MD_EXTENSION : name);
  } catch {
    return null;
  }
}
