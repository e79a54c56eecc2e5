// Paths as they are accepted from outside. What a store does with "." segments is its own matter.
import { z } from '../../util/schema.ts';
import { isDocumentPath, isPagePath, schemeRelative } from './paths.ts';

// The rule holds behind the scheme as well: "team:../x.md" climbs like "../x.md" does.
const staysInside = (path: string): boolean =>
  [path, schemeRelative(path)].every((part) => !/^\/|\\/.test(part) && !part.split('/').includes('..'));

const refusedPlace = (what: string) => ({
  error: `${what} must be workspace-relative POSIX without traversal`,
  params: { isPlace: true },
});

export const FilePath = z.string().min(1).refine(staysInside, refusedPlace('path'));
export type FilePath = z.infer<typeof FilePath>;

/** Other programs can give a file such a name, so what is wrong is the name and not the request. */
export const backslashSentence = (path: string): string =>
  `Names with a backslash, such as “${path}”, cannot be used here. Rename such a file in another program.`;

export const PagePath = FilePath.refine(isPagePath, 'page path must be a markdown page (exactly .md, lowercase)');
export type PagePath = z.infer<typeof PagePath>;

export const DocumentPath = FilePath.refine(
  isDocumentPath,
  'document path must be a page or a canvas (exactly .md or .excalidraw, lowercase)',
);
export type DocumentPath = z.infer<typeof DocumentPath>;

export const ArtifactPath = z
  .string()
  .min(1)
  .refine(staysInside, refusedPlace('artifact path'))
  .regex(/\.html?$/i, 'artifact path must end in .html');
export type ArtifactPath = z.infer<typeof ArtifactPath>;
