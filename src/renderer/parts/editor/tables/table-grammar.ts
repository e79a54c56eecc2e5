import { type BlockContext, type MarkdownConfig, Table } from '@lezer/markdown';

const [grammar] = Table.parseBlock!;
const RETURN = /\r$/;

/** The same object, with a text that does not end in a return. */
const withoutReturn = <Key extends string, Part extends Record<Key, string>>(part: Part, key: Key): Part =>
  RETURN.test(part[key]) ? (Object.create(part, { [key]: { value: part[key].replace(RETURN, '') } }) as Part) : part;

/** Tables of pages whose lines end as on Windows, where the usual grammar takes the return for one more cell. */
export const tableGrammar: MarkdownConfig = {
  parseBlock: [
    {
      name: 'Table',
      endLeaf(context, line, leaf) {
        const next = RETURN.test(line.text) ? context.peekLine().replace(RETURN, '') : undefined;
        const ahead: BlockContext =
          next === undefined ? context : Object.create(context, { peekLine: { value: () => next } });
        return grammar!.endLeaf!(ahead, withoutReturn(line, 'text'), leaf);
      },
      leaf(context, block) {
        const parser = grammar!.leaf!(context, block);
        if (!parser) return null;
        // The parser itself, since the grammar looks for one of its own kind.
        const nextLine = parser.nextLine.bind(parser);
        const finish = parser.finish.bind(parser);
        parser.nextLine = (cx, line, leaf) => nextLine(cx, withoutReturn(line, 'text'), withoutReturn(leaf, 'content'));
        parser.finish = (cx, leaf) => finish(cx, withoutReturn(leaf, 'content'));
        return parser;
      },
    },
  ],
};
