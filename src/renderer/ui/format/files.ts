import {
  type classifyFile,
  type DefinitionScope,
  documentBasename,
  isPagePath,
  isTeamPath,
  isUserPath,
  pageBasename,
  schemeRelative,
  scopeOfPath,
  type TreeNode,
} from '@corvelane/protocol';
import { lucideName } from '../icons/icon-name.ts';

/** What a file is, for its icon, label and colour; a page is none of these. */
export type FileKind = Exclude<ReturnType<typeof classifyFile>, 'markdown'>;

export const FILE_KIND_ICONS: Record<FileKind, { icon: string; label: string }> = {
  image: { icon: 'image', label: 'Image' },
  pdf: { icon: 'file-text', label: 'PDF' },
  docx: { icon: 'file-text', label: 'Word document' },
  video: { icon: 'film', label: 'Video' },
  audio: { icon: 'music', label: 'Audio' },
  csv: { icon: 'table', label: 'CSV' },
  spreadsheet: { icon: 'table', label: 'Spreadsheet' },
  pptx: { icon: 'presentation', label: 'Presentation' },
  html: { icon: 'app-window', label: 'Artifact' },
  text: { icon: 'file-code', label: 'Text' },
  canvas: { icon: 'palette', label: 'Canvas' },
  unknown: { icon: 'file', label: 'File' },
};

export const fileKindIcon = (kind: FileKind): string => FILE_KIND_ICONS[kind].icon;
export const fileKindLabel = (kind?: FileKind): string => (kind ? FILE_KIND_ICONS[kind].label : 'Page');
export const fileKindColor = (kind?: FileKind): string | undefined =>
  kind && kind !== 'unknown' ? `var(--cvl-file-${kind})` : undefined;

/** The icon of a file, page or folder by its export name. */
export function nodeIcon({ kind, fileType }: Pick<TreeNode, 'kind' | 'fileType'>): string {
  if (kind === 'directory') return 'lucideFolder';
  return fileType ? lucideName(fileKindIcon(fileType)) : 'lucideFileText';
}

export function fileDisplayName(name: string, kind?: FileKind): string {
  if (kind === 'html') return name.replace(/\.html?$/i, '');
  return kind === 'canvas' ? documentBasename(name) : name;
}

export function documentTitle(path: string, name: string, kind?: FileKind): string {
  return isPagePath(path) ? pageBasename(name) : fileDisplayName(name, kind);
}

/** A workspace path as a person reads it: a name in place of its scheme. */
export function pathLabel(path: string): string {
  if (isTeamPath(path)) return `Team/${schemeRelative(path)}`;
  return isUserPath(path) ? `Personal/${schemeRelative(path)}` : path;
}

/** The "Shared with" choice of agents, skills and custom connectors. */
export const SCOPE_OPTIONS: readonly { scope: DefinitionScope; label: string; hint: string }[] = [
  { scope: 'workspace', label: 'Everyone in this workspace', hint: 'Teammates can use it and change it.' },
  { scope: 'personal', label: 'Only me', hint: 'In every workspace you open.' },
];
export const otherScope = (scope: DefinitionScope): DefinitionScope =>
  scope === 'personal' ? 'workspace' : 'personal';
export const isPersonalPath = (path: string): boolean => scopeOfPath(path) === 'personal';
