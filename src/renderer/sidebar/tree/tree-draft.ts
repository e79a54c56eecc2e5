import {
  childPathOf,
  classifyFile,
  isCanvasPath,
  isPagePath,
  nameAt,
  parentPathOf,
  safeFileName,
  withoutPageExtension,
} from '@corvelane/protocol';
import { fileDisplayName } from '../../ui/format/files.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

export type CreateMode = 'new-page' | 'new-canvas' | 'new-folder';

/** A name that the person is typing. */
export interface TreeDraft {
  mode: CreateMode | 'rename';
  /** The folder to create in, empty for the root; or the path that gets another name. */
  target: string;
  kind: TreeRow['kind'];
  depth: number;
  /** The name as the field first shows it. */
  shown: string;
}

export function createDraft(mode: CreateMode, folder: string): TreeDraft {
  return { mode, target: folder, kind: 'directory', depth: folder ? folder.split('/').length : 0, shown: '' };
}

export const renameDraft = (row: TreeRow): TreeDraft => ({
  mode: 'rename',
  target: row.path,
  kind: row.kind,
  depth: row.depth,
  shown: fileDisplayName(row.name, row.fileType),
});

/** The line in which a new item gets its name. No item has a path like its own. */
export const newRow = ({ mode, target, depth }: TreeDraft): TreeRow => ({
  name: '',
  path: `/${mode}/${target}`,
  kind: mode === 'new-folder' ? 'directory' : mode === 'new-page' ? 'page' : 'file',
  fileType: mode === 'new-canvas' ? 'canvas' : undefined,
  icon: undefined,
  depth,
  collapsed: true,
  place: 1,
  of: 1,
});

/** The path that the typed name gives, or null where it gives none or none that is new. */
export function draftedPath(draft: TreeDraft, typed: string): string | null {
  const name = typed.trim() === draft.shown ? null : usableName(typed);
  if (name === null) return null;
  if (draft.mode !== 'rename') return childPathOf(draft.target, withExtension(name, draft.mode));
  const path = childPathOf(parentPathOf(draft.target), renamed(draft, name));
  return path === draft.target ? null : path;
}

function usableName(typed: string): string | null {
  try {
    return safeFileName(typed.trim());
  } catch {
    return null;
  }
}

function withExtension(name: string, mode: CreateMode): string {
  if (mode === 'new-canvas') return isCanvasPath(name) ? name : `${name}.excalidraw`;
  return mode === 'new-folder' || isPagePath(name) ? name : `${name}.md`;
}

function renamed({ target, kind, shown }: TreeDraft, name: string): string {
  if (kind === 'directory') return name;
  if (kind === 'page') return `${withoutPageExtension(name)}.md`;
  const fileName = nameAt(target);
  const hidden = fileName.slice(shown.length);
  // A dot in a title is no extension: only a known one replaces what the person does not see.
  if (hidden) return classifyFile(name) === 'unknown' ? name + hidden : name;
  return name.includes('.') || !fileName.includes('.') ? name : name + fileName.slice(fileName.lastIndexOf('.'));
}
