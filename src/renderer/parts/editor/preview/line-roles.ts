/*
 * Derives roles from the syntax tree of the visible ranges: line decorations for headings and list
 * items, wrappers for lists, quotes and code. One walk collects both, and the plugin keeps them
 * together, so the two outputs come from the same tree.
 */
import { syntaxTree } from '@codemirror/language';
import { type Range, RangeSet } from '@codemirror/state';
import {
  BlockWrapper,
  Decoration,
  type DecorationSet,
  EditorView,
  ViewPlugin,
  type ViewUpdate,
} from '@codemirror/view';
import type { SyntaxNodeRef } from '@lezer/common';
import { eachBlock } from './each-block.ts';

interface Roles {
  lines: DecorationSet;
  /** What several lines are together. */
  blocks: RangeSet<BlockWrapper>;
}

const HEADING = /^(?:ATX|Setext)Heading(\d)$/;
const headings = [1, 2, 3, 4, 5, 6].map((level) => line('heading', level));
const BLOCKS: Readonly<Record<string, BlockWrapper>> = {
  BulletList: block('list'),
  OrderedList: block('list'),
  Blockquote: block('blockquote'),
  FencedCode: block('code'),
};

/**
 * Has to stay a function declaration, as does the one below: the constants above call them while
 * the module loads.
 */
function line(role: string, level: number): Decoration {
  return Decoration.line({ attributes: { role, 'aria-level': `${level}` } });
}
function block(role: string): BlockWrapper {
  return BlockWrapper.create({ tagName: 'div', attributes: { role } });
}

function rolesIn({ state, visibleRanges }: EditorView): Roles {
  // Keyed by line start, so a block met in two visible ranges counts once. Where two nodes share a
  // line the inner one, entered later, wins: "- # a" ends up as a heading.
  const lines = new Map<number, Range<Decoration>>();
  const blocks = new Map<number, Range<BlockWrapper>>();
  let depth = 0;
  const enter = ({ name, from, to, node }: SyntaxNodeRef): void => {
    const level = HEADING.exec(name)?.[1];
    const start = state.doc.lineAt(from).from;
    if (level) lines.set(start, headings[Number(level) - 1]!.range(start));
    // The walk begins at the top of the tree and also enters the lists around a visible range, so
    // the depth is right even when the range begins inside a nested item. Each step up is undone
    // in leave.
    if (name === 'ListItem') lines.set(start, line('listitem', ++depth).range(start));
    // A list within a list tells its depth by its lines.
    const wrapper = node.parent?.name === 'Document' ? BLOCKS[name] : undefined;
    if (wrapper) blocks.set(start, wrapper.range(start, to));
  };
  const leave = ({ name }: SyntaxNodeRef): void => {
    if (name === 'ListItem') depth--;
  };
  for (const visible of visibleRanges) eachBlock(state, visible, enter, leave);
  return {
    lines: Decoration.set([...lines.values()], true),
    blocks: BlockWrapper.set([...blocks.values()], true),
  };
}

/** Tells assistive technology what the lines of a page are: a heading of a level, an item of a list, a quote, code. */
export const lineRoles = ViewPlugin.define(
  (view) => ({
    roles: rolesIn(view),
    update({ viewportChanged, startState, state, view: now }: ViewUpdate) {
      // The parser can go on without an edit and then leaves a new tree, so the trees are compared
      // rather than the text.
      if (viewportChanged || syntaxTree(startState) !== syntaxTree(state)) this.roles = rolesIn(now);
    },
  }),
  {
    decorations: ({ roles }) => roles.lines,
    provide: (plugin) => EditorView.blockWrappers.of((view) => view.plugin(plugin)?.roles.blocks ?? RangeSet.empty),
  },
);
