/*
 * Runs a real HTTP server on the loopback address, which notes each request in `seen` and then
 * sends whatever `answer` returns for it. A test replaces `answer` on the object it was given. The
 * handler looks it up there anew for each request, so the object has to stay the same one, which
 * is why `close` is added to it in place.
 */
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface Seen {
  /** Method and path. */
  line: string;
  headers: IncomingHttpHeaders;
  body: string;
}

interface Answer {
  status?: number;
  headers?: Record<string, string>;
  /** Text as it is, anything else as JSON. */
  body?: unknown;
}

/** A server that answers as each test has it, and remembers what it was asked. */
export async function scriptedCloud() {
  const seen: Seen[] = [];
  const cloud = { api: '', cookie: 's=1', seen, answer: (_request: Seen): Answer | 'break off' => ({}) };
  const server = createServer(async (request, response) => {
    const chunks = await request.toArray();
    const { method, url, headers } = request;
    const asked = { line: `${method} ${url}`, headers, body: Buffer.concat(chunks).toString() };
    seen.push(asked);
    const answer = cloud.answer(asked);
    // Drops the connection before any status is sent, so the caller's fetch rejects instead of
    // getting a response.
    if (answer === 'break off') return void response.destroy();
    const { status = 200, headers: answered = {}, body = '' } = answer;
    response.writeHead(status, answered).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  cloud.api = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return Object.assign(cloud, {
    close: () => {
      server.closeAllConnections();
      server.close();
    },
  });
}
