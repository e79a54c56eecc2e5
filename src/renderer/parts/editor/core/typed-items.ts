import { type Input, NodeProp, type Parser, Tree, type TreeFragment } from '@lezer/common';
import { BESIDE, blockOf, lineStart, LONG, type Old, type Parts, take } from './splice.ts';
import { noteTyped } from './typed-words.ts';

/**
 * A list is one block, however long it is: here only the items around a change are read again. Null wherever the change
 * may concern more than these.
 */
export function withTypedItems(
  parser: Parser,
  input: Input,
  fragments: readonly TreeFragment[],
  old: Old,
): Tree | null {
  const { tree, sameUntil, sameFrom, shift } = old;
  if (tree.length - shift !== input.length) return null;
  const list = tree.topNode.childBefore(sameUntil);
  if (!list?.tree || !/^(?:Bullet|Ordered)List$/.test(list.name) || list.to <= sameFrom + shift) return null;
  let first = list.childBefore(sameUntil);
  let next = list.childAfter(sameFrom + shift);
  for (let count = 0; count < BESIDE; count++) {
    first = first?.prevSibling ?? null;
    next = next?.nextSibling ?? null;
  }
  if (!first?.tree || !next) return null;
  const [start, end] = [lineStart(input, first.from), lineStart(input, next.from - shift)];
  if (end - start > LONG) return null;

  // What comes before the change would be searched back to its last blank line, which a list need not have.
  const rest = fragments.filter(({ from }) => from >= sameFrom);
  const parse = parser.startParse(input, rest, [{ from: start, to: end }]);
  let part = parse.advance();
  while (!part) part = parse.advance();
  const items = part.topNode.firstChild;
  if (!items?.tree || items.nextSibling || items.type !== list.type || start + items.from !== first.from) return null;
  // Another mark would begin another list.
  const kindOf = (item: Tree | null | undefined): unknown => item?.prop(NodeProp.contextHash);
  if (kindOf(items.firstChild?.tree) !== kindOf(first.tree)) return null;
  for (let item = items.lastChild?.prevSibling; item; item = item.prevSibling) {
    const from = start + item.from;
    if (from < sameFrom) return null;
    const before = list.childAfter(from + shift);
    if (before?.from !== from + shift || before.tree !== item.tree || !before.nextSibling) continue;
    const joined: Parts = { children: [], positions: [] };
    take(list.tree, 0, 0, first.from - list.from, 0, joined);
    take(items.tree, 0, 0, item.to - items.from, first.from - list.from, joined);
    take(list.tree, 0, before.nextSibling.from - list.from, list.tree.length, -shift, joined);
    const after = replaced(tree, list.from, list.tree, blockOf(list.tree, joined, list.tree.length - shift));
    noteTyped(after, { before: tree, blocks: { from: first.from, to: start + item.to } });
    return after;
  }
  return null;
}

/** The tree with another one in the place of one of its blocks. */
function replaced(tree: Tree, at: number, old: Tree, by: Tree): Tree {
  const more = by.length - old.length;
  const children = tree.children.map((child, index) => {
    const start = tree.positions[index]!;
    if (child === old && start === at) return by;
    const isAround = child instanceof Tree && child.type.isAnonymous && start <= at && start + child.length > at;
    return isAround ? replaced(child, at - start, old, by) : child;
  });
  const positions = tree.positions.map((start) => (start > at ? start + more : start));
  return new Tree(tree.type, children, positions, tree.length + more, tree.propValues);
}
