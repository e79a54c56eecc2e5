// A connector's program that behaves as its first argument says.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';

type Manner = 'good' | 'silent' | 'dies' | 'endless' | 'circles' | 'floods' | 'breeds' | 'many';
/**
 * Taken unchecked: a missing or unknown word matches none of the cases below and so behaves like
 * 'good'.
 */
const manner = process.argv[2] as Manner;

interface Request {
  id?: number;
  method: string;
  params?: { cursor?: string; name?: string; arguments?: unknown; protocolVersion?: string };
}

const tool = (name: string) => ({
  name,
  description: `Does ${name}. And more.`,
  inputSchema: { type: 'object', properties: { what: { type: 'string' } } },
  annotations: { readOnlyHint: name === 'look' },
});

function tools(cursor = '0'): object {
  const page = Number(cursor);
  // Each page names a next one: no cursor gives t0 and "1", then "1" gives t1 and "2", without
  // end.
  if (manner === 'endless') return { tools: [tool(`t${page}`)], nextCursor: String(page + 1) };
  // The first page gives look and cursor "1"; that cursor gives work and "1" again, so a reader
  // that merely follows cursors never gets out.
  if (manner === 'circles') return { tools: [tool(page ? 'work' : 'look')], nextCursor: '1' };
  if (manner === 'many') return { tools: Array.from({ length: 300 }, (_, place) => tool(`tool-${place}`)) };
  // One name comes twice and one has a dot, so a client meets both duplicates and unusual
  // characters.
  return { tools: ['look', 'work', 'dotted.name', 'work'].map(tool) };
}

function called({ name, arguments: input }: NonNullable<Request['params']>): object {
  // Exits in the middle of the call, so the caller gets an exit code of 3 and no answer.
  if (manner === 'dies') {
    console.error(`cannot go on with ${process.env['KEY']}`);
    process.exit(3);
  }
  // One answer of 104,857,600 characters, sent as a single line.
  if (manner === 'floods') return { content: [{ type: 'text', text: 'x'.repeat(100 * 1024 * 1024) }] };
  // It outlives whoever does not end the whole group.
  const child = manner === 'breeds' ? spawn('sleep', ['600'], { stdio: 'inherit' }).pid : undefined;
  // Reports the arguments, key and process ids it really got, for a test to compare. Without a
  // child, JSON.stringify leaves that field out.
  const said = { name, input, args: process.argv.slice(2), key: process.env['KEY'], pid: process.pid, child };
  return { content: [{ type: 'text', text: JSON.stringify(said) }] };
}

function answer({ method, params = {} }: Request): object | undefined {
  // Holds for initialize too, so not even the handshake is answered.
  if (manner === 'silent') return undefined;
  if (method === 'initialize') {
    const { protocolVersion } = params;
    return { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'stand-in', version: '1' } };
  }
  if (method === 'tools/list') return tools(params.cursor);
  return method === 'tools/call' ? called(params) : {};
}

// Standard output also carries the messages, so a client has to get past a line that is no JSON.
console.log('This line is no message.');
createInterface({ input: process.stdin }).on('line', (line) => {
  const request = JSON.parse(line) as Request;
  // Requests without an id are notifications and get no answer. The comparison with undefined lets
  // an id of 0 through.
  const result = request.id === undefined ? undefined : answer(request);
  if (result) console.log(JSON.stringify({ jsonrpc: '2.0', id: request.id, result }));
});
