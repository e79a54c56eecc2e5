import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';
import { frontmatterBlock } from './frontmatter-block.ts';
import { listLines } from './list-lines.ts';
import { marks } from './marks.ts';
import { revealTracking } from './reveal.ts';

/** The part of the preview that the others build on. */
export const livePreview = (context: Pick<EditorContext, 'onWikiLinkClick'>): Extension => [
  revealTracking(),
  listLines,
  marks(context),
  frontmatterBlock,
];
