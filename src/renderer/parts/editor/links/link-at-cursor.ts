import { syntaxTree } from '@codemirror/language';
import type { ChangeSpec, EditorState } from '@codemirror/state';
import { normalizeLinkUrl } from './addresses.ts';
import { enclosingNode, readInlineLink } from './inline-link.ts';
import { parseWikiLink } from './parse-wiki-link.ts';

export interface LinkAtCursor {
  /** Where its source begins and ends. */
  readonly pos: number;
  readonly to: number;
  readonly label: string;
  /** The page that it names, or the address as written. */
  readonly target: string;
  /** What to open. */
  readonly href: string;
  readonly kind: 'page' | 'url';
  /** A bare address. */
  readonly autolink: boolean;
}

/** The link that the cursor is in, or right after. */
export function linkAtCursor(state: EditorState): LinkAtCursor | null {
  const { empty, head } = state.selection.main;
  if (!empty) return null;
  const link = enclosingNode(state, head, ['WikiLink', 'Link']);
  if (link) {
    const { from: pos, to } = link;
    if (link.name === 'WikiLink') {
      const { target, alias } = parseWikiLink(state.sliceDoc(pos, to));
      return { pos, to, label: alias ?? target, target, href: target, kind: 'page', autolink: false };
    }
    const inline = readInlineLink(state, link);
    const target = inline?.address && state.sliceDoc(inline.address.from, inline.address.to);
    if (!inline || !target) return null;
    const label = state.sliceDoc(inline.label.from, inline.label.to);
    return { pos, to, label, target, href: target, kind: 'url', autolink: false };
  }

  const { name, parent, from: pos, to } = syntaxTree(state).resolveInner(head, -1);
  if (name !== 'URL' || parent?.name === 'Image') return null;
  const target = state.sliceDoc(pos, to);
  const href = normalizeLinkUrl(target);
  return href === null ? null : { pos, to, label: target, target, href, kind: 'url', autolink: true };
}

/** Points a link elsewhere, and keeps its label, its title and the way it is written. */
export function retargetLinkChange(state: EditorState, link: LinkAtCursor, target: string): ChangeSpec {
  const { pos: from, to, label, kind } = link;
  const source = state.sliceDoc(from, to);
  if (kind === 'page') {
    const { alias } = parseWikiLink(source);
    return { from, to, insert: alias ? `[[${target}|${alias}]]` : `[[${target}]]` };
  }
  if (source === label) return { from, to, insert: target };
  const node = enclosingNode(state, to, ['Link']);
  const address = node?.from === from ? readInlineLink(state, node)?.address : null;
  if (!address) return { from, to, insert: `[${label}](${asAddress(target)})` };
  const bracketed = state.sliceDoc(address.from - 1, address.from) === '<';
  return { ...address, insert: bracketed ? withoutBrackets(target) : asAddress(target) };
}

/** An address with a space in it would end there, and the link with it. */
const asAddress = (target: string): string => (/[\s()<>]/.test(target) ? `<${withoutBrackets(target)}>` : target);

const withoutBrackets = (target: string): string => target.replace(/[<>\n]/g, encodeURIComponent);
