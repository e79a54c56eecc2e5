/*
 * Checks how connector pages are read, written, patched and loaded from the workspace. The page
 * tests work on plain text and compare exact results, so key order, list style and blank lines all
 * count. The loading test puts a small in-memory engine behind the loader and looks at the names
 * and problems it lists.
 */
import type { EngineClient, TreeNode } from '@corvelane/protocol';
import { describe, expect, it, test } from 'vitest';
import { loadConnectors } from './load.ts';
import { connectorPathFor, parseConnector, renderConnectorMarkdown, updateConnectorMarkdown } from './pages.ts';

/**
 * Leaves one blank line between the front matter and the body, the same layout that the writer is
 * expected to produce.
 */
const page = (yaml: string, body = ''): string => `---\n${yaml}\n---\n\n${body}`;
const path = 'team:Integrations/Linear.md';

describe('a connector page', () => {
  it('gives the connector with its name, its notes and the defaults', () => {
    // The unknown key "later" is accepted but does not reach the connector. Sign-in and tools are
    // filled in with their defaults, and the notes lose the white space around them.
    const text = page('id: cnx_a1\ntransport: http\nurl: https://x.example/mcp\nlater: 1', '\nOnly the issues.\n');
    expect(parseConnector(path, text)).toEqual({
      path,
      name: 'Linear',
      problem: null,
      connector: {
        id: 'cnx_a1',
        transport: 'http',
        url: 'https://x.example/mcp',
        auth: 'none',
        tools: [],
        name: 'Linear',
        notes: 'Only the issues.',
        path,
      },
    });
  });

  // The expected texts are parts of the problem. In "tools.name " the position in the list is
  // missing because only the text segments of the path [tools, 0, name] are joined, and the space
  // at the end separates the path from the message.
  it.each([
    ['id: cnx_a\ntransport: stdio', 'command is required for stdio'],
    ['id: cnx_a\ntransport: http', 'url is required for http and sse'],
    ['id: cnx_a\ntransport: pigeon', 'transport must be http, sse or stdio'],
    ['id: cnx_A\ntransport: http\nurl: x', 'id must look like cnx_<random>'],
    ['id: cnx_a\ntransport: http\nurl: x\ntools:\n  - name: ""', 'tools.name '],
    ['id: "cnx_a', 'Missing closing "quote'],
  ])('%j is listed with its problem', (yaml, problem) => {
    // A broken page still gives a row with its name, so that it can be listed together with what
    // is wrong.
    const row = parseConnector(path, page(yaml));
    expect(row).toMatchObject({ connector: null, name: 'Linear' });
    expect(row.problem).toContain(problem);
  });

  it('is written in a fixed order and without what is empty', () => {
    // The id is passed last but must be written first, and the empty headers and secrets must
    // leave no line behind.
    const text = renderConnectorMarkdown({
      headers: {},
      secrets: [],
      url: 'https://x.example',
      transport: 'http',
      id: 'cnx_a',
    });
    expect(text).toBe('---\nid: cnx_a\ntransport: http\nurl: https://x.example\n---\n\n');
    // The dot in the pattern stands for whichever single character replaces the slash, which would
    // otherwise start a subfolder. The personal scope maps to the user namespace.
    expect(connectorPathFor('A/B', 'personal')).toMatch(/^user:Integrations\/A.B\.md$/);
  });

  // The page deliberately has an inline list, a key the connector does not know and trailing white
  // space, to show what a patch keeps and what it tidies.
  const before = page(
    'id: cnx_a\ntransport: stdio\ncommand: node\nauth: api-key\nsecrets: [KEY]\nown: x',
    'Notes  \n\n',
  );
  // Even an empty patch rewrites the list in block style and trims the notes, while the unknown
  // key survives. In these cases the sign-in line follows the secrets: clearing them removes it,
  // and setting one keeps api-key although the patch asks for none. A key that is new to the page,
  // such as tools, goes after the existing ones.
  it.each([
    [{}, page('id: cnx_a\ntransport: stdio\ncommand: node\nauth: api-key\nsecrets:\n  - KEY\nown: x', 'Notes\n')],
    [{ secrets: [] }, page('id: cnx_a\ntransport: stdio\ncommand: node\nown: x', 'Notes\n')],
    [
      { secrets: ['A'], auth: 'none' as const, args: [], notes: '' },
      page('id: cnx_a\ntransport: stdio\ncommand: node\nauth: api-key\nsecrets:\n  - A\nown: x'),
    ],
    [
      { command: 'deno', tools: [{ name: 't', permission: 'block' as const }] },
      page(
        'id: cnx_a\ntransport: stdio\ncommand: deno\nauth: api-key\nsecrets:\n  - KEY\nown: x\n' +
          'tools:\n  - name: t\n    permission: block',
        'Notes\n',
      ),
    ],
  ])('takes the patch %j', (patch, after) => expect(updateConnectorMarkdown(before, patch)).toBe(after));
});

test('connectors load from both folders, without deeper pages, and a copied page does not share an id', async () => {
  // Both team pages carry the id cnx_a but differ in transport, so the copy must be caught by its
  // id alone.
  const texts: Record<string, string> = {
    'team:Integrations/A.md': page('id: cnx_a\ntransport: stdio\ncommand: node'),
    'team:Integrations/A 2.md': page('id: cnx_a\ntransport: http\nurl: https://elsewhere.example'),
    'user:Integrations/Mine.md': page('id: cnx_m\ntransport: stdio\ncommand: node'),
  };
  const node = (at: string, kind: TreeNode['kind'], children?: TreeNode[]) =>
    ({ name: at, path: at, kind, ...(children && { children }) }) as TreeNode;
  const trees: Record<string, TreeNode[]> = {
    team: [
      node('team:Integrations', 'directory' as never, [
        node('team:Integrations/A.md', 'page'),
        node('team:Integrations/A 2.md', 'page'),
        node('team:Integrations/Unreadable.md', 'page'),
        node('team:Integrations/Old', 'directory' as never, [node('team:Integrations/Old/B.md', 'page')]),
      ]),
    ],
    user: [node('user:Integrations', 'directory' as never, [node('user:Integrations/Mine.md', 'page')])],
  };
  // Only the two calls that the loader makes are provided, hence the cast.
  const engine = {
    'workspace.tree': async ({ namespace }: { namespace: string }) => ({ tree: trees[namespace] }),
    'page.read': async ({ path: at }: { path: string }) => {
      // A page that is in the tree but has no text fails to be read. The loader must drop it and
      // still return the others.
      if (!(at in texts)) throw new Error('gone');
      return { markdown: texts[at] };
    },
  } as unknown as EngineClient;
  // Team rows come before personal ones. The first page with an id keeps it, and the later one
  // stays in the list with a problem that names the first.
  expect((await loadConnectors(engine)).map(({ name, problem }) => [name, problem])).toEqual([
    ['A', null],
    ['A 2', 'has the same id as “A”'],
    ['Mine', null],
  ]);
});
