import { expect, test } from 'vitest';
import { pasteSubmission } from './pasted-config.ts';

const notes = { url: 'https://notes.example/mcp' };
const slack = '"Slack" is a built-in connector. Set it up from the Connectors tab, or pick another name.';

test.each<[string, string, object]>([
  ['a whole file', '{"mcpServers":{"notes":{"url":"https://notes.example/mcp"}}}', { mcpServers: { notes } }],
  [
    'a file with comments',
    '{\n  // mine\n  "servers": { /* old */ "notes": { "url": "https://notes.example/mcp", }, },\n}',
    { servers: { notes } },
  ],
  ['a part of a file', '"mcpServers": {"notes": {"url": "https://notes.example/mcp"}},', { mcpServers: { notes } }],
  ['the servers alone', '{"notes": {"url": "https://notes.example/mcp"}}', { mcpServers: { notes } }],
  ['one entry', '"notes": {"url": "https://notes.example/mcp"}', { mcpServers: { notes } }],
  [
    'the settings of an editor',
    '{"mcp": {"servers": {"notes": {"url": "https://notes.example/mcp"}}}}',
    { servers: { notes } },
  ],
])('%s is understood', (_, pasted, config) => {
  const submission = pasteSubmission(pasted);
  expect([JSON.parse(submission.config!), submission.warning]).toEqual([config, null]);
});

test.each(['no JSON', '[1]', 'null', '{}', '{"servers": []}', '{"a": 1}'])(
  '%s is left to the engine to refuse',
  (pasted) => {
    expect(pasteSubmission(pasted)).toEqual({ config: pasted, warning: null });
  },
);

test('servers named like a service of the catalogue are left out', () => {
  const config = { theme: 'x', mcpServers: { ' slack': notes, notes }, servers: { notion: notes } };
  const { config: rest, warning } = pasteSubmission(JSON.stringify(config));
  expect([JSON.parse(rest!), warning]).toEqual([{ ...config, mcpServers: { notes } }, slack]);
  const both = pasteSubmission(JSON.stringify({ servers: { slack: notes, SLACK: notes } }));
  expect(both).toEqual({ config: null, warning: `${slack} ${slack}` });
});
