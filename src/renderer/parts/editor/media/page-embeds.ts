import { syntaxTree } from '@codemirror/language';
import type { EditorState, Extension } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import { fileExtension, isCanvasPath, MD_EXTENSION } from '@corvelane/protocol';
import { constructs } from '../preview/constructs.ts';
import type { Stretch } from '../preview/reparsed.ts';
import { hasEmbedMark, isEmbedMark } from './embed-mark.ts';
import { type EmbedContext, type EmbedKind, EmbedWidget } from './embed-widget.ts';

interface Embed extends Stretch {
  readonly target: string;
  readonly kind: EmbedKind;
}

/** Shows pages and canvases named in "![[…]]" in their place. */
export const pageEmbeds = (context: EmbedContext): Extension =>
  context.resolveEmbed
    ? constructs({
        find: (state, stretch) =>
          findEmbeds(state, stretch).map(({ from, to, target, kind }) =>
            Decoration.replace({ widget: new EmbedWidget(target, kind, context) }).range(from, to),
          ),
      })
    : [];

/** The embeds that begin in a stretch, in order. Files are none: they are pictures and media, or links. */
export function findEmbeds(state: EditorState, { from, to }: Stretch): readonly Embed[] {
  const found: Embed[] = [];
  if (!hasEmbedMark(state, { from, to })) return found;
  syntaxTree(state).iterate({
    from,
    to,
    enter({ name, node }) {
      if (name !== 'WikiLink' || node.from <= from || node.from > to || !isEmbedMark(state, node)) return;
      const [target = ''] = state.sliceDoc(node.from + 2, node.to - 2).split('|');
      const kind = kindOf(target.trim());
      if (kind) found.push({ from: node.from - 1, to: node.to, target: target.trim(), kind });
    },
  });
  return found;
}

function kindOf(target: string): EmbedKind | null {
  if (isCanvasPath(target)) return 'canvas';
  return target && ['', MD_EXTENSION].includes(fileExtension(target)) ? 'page' : null;
}
