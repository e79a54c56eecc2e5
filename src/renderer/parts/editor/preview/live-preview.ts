import type { Extension } from '@codemirror/state';
import type { EditorContext } from '../options.ts';
import { diagrams } from './diagrams.ts';
import { frontmatterBlock } from './frontmatter-block.ts';
import { lineRoles } from './line-roles.ts';
import { listLines } from './list-lines.ts';
import { marks } from './marks.ts';
import { math } from './math.ts';

/** The part of the preview that the others build on, and what needs a renderer of its own. */
export const livePreview = (context: Pick<EditorContext, 'onWikiLinkClick' | 'mountBlockEdit'>): Extension => [
  math(context),
  diagrams(context),
  listLines,
  lineRoles,
  marks(context),
  frontmatterBlock,
];
