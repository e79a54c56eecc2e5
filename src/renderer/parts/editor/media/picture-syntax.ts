import { syntaxTree } from '@codemirror/language';
import type { ChangeSpec, EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { readInlineLink } from '../links/inline-link.ts';
import type { Stretch } from '../preview/reparsed.ts';
import { isMediaFile } from './classify-media.ts';
import { hasEmbedMark, isEmbedMark } from './embed-mark.ts';

/** A picture, player or other medium as written: "![caption|300](address)" or "![[file|caption|300]]". */
export interface ImageMatch extends Stretch {
  readonly kind: 'markdown' | 'wiki';
  readonly url: string;
  readonly alt: string;
  /** In CSS pixels. */
  readonly width?: number;
  /** Where caption and width stand; in a wiki link with the bar before them. */
  readonly label: Stretch;
}

/** The pictures and media that begin in a stretch, in order. */
export function findImages(state: EditorState, { from, to }: Stretch): readonly ImageMatch[] {
  const found: ImageMatch[] = [];
  if (!hasEmbedMark(state, { from, to })) return found;
  syntaxTree(state).iterate({
    from,
    to,
    enter({ name, node }) {
      const image = name === 'Image' ? markdownImage(state, node) : name === 'WikiLink' ? wikiImage(state, node) : null;
      if (image && image.from >= from && image.from < to) found.push(image);
    },
  });
  return found;
}

function markdownImage(state: EditorState, node: SyntaxNode): ImageMatch | null {
  const { label, address } = readInlineLink(state, node) ?? {};
  if (!label || !address || address.from === address.to) return null;
  const url = state.sliceDoc(address.from, address.to);
  const { from, to } = node;
  return { kind: 'markdown', from, to, url, label, ...readLabel(state.sliceDoc(label.from, label.to)) };
}

function wikiImage(state: EditorState, node: SyntaxNode): ImageMatch | null {
  if (!isEmbedMark(state, node)) return null;
  const { from, to } = node;
  const [file = '', ...rest] = state.sliceDoc(from + 2, to - 2).split('|');
  const url = file.trim();
  if (!isMediaFile(url)) return null;
  const text = rest.join('|').trim();
  const label = { from: from + 2 + file.length, to: to - 2 };
  return { kind: 'wiki', from: from - 1, to, url, label, ...readLabel(/^\d{2,4}$/.test(text) ? `|${text}` : text) };
}

function readLabel(text: string): { alt: string; width?: number } {
  const [ending, width] = /\|(\d{2,4})$/.exec(text) ?? [];
  return ending ? { alt: text.slice(0, -ending.length).trim(), width: Number(width) } : { alt: text };
}

/** Writes a width into a picture's source, or takes it out; the caption stays. */
export function withImageWidth({ kind, alt, label }: ImageMatch, width: number | null): ChangeSpec {
  const caption = kind === 'wiki' && alt ? `|${alt}` : alt;
  return { ...label, insert: width === null ? caption : `${caption}|${width}` };
}
