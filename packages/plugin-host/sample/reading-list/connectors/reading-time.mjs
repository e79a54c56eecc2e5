// A connector without any library: one JSON message a line, in and out.
import { createInterface } from 'node:readline';

const WORDS_PER_MINUTE = 230;
const TOOL = {
  name: 'reading_time',
  description: 'How many minutes a text takes to read.',
  inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
};

const methods = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'reading-time', version: '1.0.0' },
  }),
  ping: () => ({}),
  'tools/list': () => ({ tools: [TOOL] }),
  'tools/call': ({ arguments: { text } }) => {
    const minutes = Math.ceil(text.split(/\s+/).filter(Boolean).length / WORDS_PER_MINUTE);
    return { content: [{ type: 'text', text: `${minutes} min` }] };
  },
};

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  // Without an id it is a notice, which wants no answer.
  if (id === undefined) continue;
  const answer = methods[method]
    ? { result: methods[method](params ?? {}) }
    : { error: { code: -32601, message: `unknown method ${method}` } };
  console.log(JSON.stringify({ jsonrpc: '2.0', id, ...answer }));
}
