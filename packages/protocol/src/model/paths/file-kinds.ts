import { z } from '../../util/schema.ts';

/** The kinds of files other than pages and canvases. */
export const WorkspaceFileType = z.enum([
  'image',
  'pdf',
  'video',
  'audio',
  'csv',
  'docx',
  'spreadsheet',
  'pptx',
  'html',
  'text',
  'unknown',
]);
export type WorkspaceFileType = z.infer<typeof WorkspaceFileType>;

const EXTENSIONS: Record<Exclude<WorkspaceFileType, 'unknown'>, string> = {
  image: 'png jpg jpeg gif webp svg avif ico bmp',
  pdf: 'pdf',
  video: 'mp4 webm mov m4v mkv ogv',
  audio: 'mp3 wav ogg m4a aac flac',
  csv: 'csv tsv',
  docx: 'docx',
  spreadsheet: 'xlsx xlsm xlsb xls ods',
  pptx: 'pptx',
  html: 'html htm',
  // "md" and "excalidraw" only reach this table in another letter case, which makes them no documents.
  text:
    'txt log js jsx ts tsx css scss vue svelte swift kt java go rs c cpp h py rb php sh bash zsh json jsonc ' +
    'yaml yml toml ini env xml sql graphql gql prisma mermaid mmd tex latex ipynb md excalidraw',
};
const KIND_OF_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as WorkspaceFileType] as const),
  ),
);

/** The kind of a file judged by its name. */
export function classifyFile(path: string): WorkspaceFileType | 'markdown' | 'canvas' {
  const name = path.slice(path.lastIndexOf('/') + 1);
  const dot = name.lastIndexOf('.');
  if (dot <= 0) return 'unknown';
  const extension = name.slice(dot + 1);
  if (extension === 'md') return 'markdown';
  if (extension === 'excalidraw') return 'canvas';
  return KIND_OF_EXTENSION.get(extension.toLowerCase()) ?? 'unknown';
}
