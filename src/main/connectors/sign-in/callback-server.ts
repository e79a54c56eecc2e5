import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ownAppRedirectUrl } from '@corvelane/protocol/model/connectors/oauth-client';

const CALLBACK_PATH = new URL(ownAppRedirectUrl()).pathname;
const PAGE = '<!doctype html><meta charset="utf-8"><title>Corvelane</title><p>You can close this tab.</p>';

/** Where the browser brings the person back to, for as long as one sign-in lasts. */
interface CallbackServer {
  readonly redirectUrl: string;
  /** What the server gave the browser along. */
  readonly answer: Promise<URLSearchParams>;
  close(): void;
}

/** Null when all of the ports are taken. */
export async function openCallbackServer(ports: readonly number[], state: string): Promise<CallbackServer | null> {
  const { promise: answer, resolve } = Promise.withResolvers<URLSearchParams>();
  const server = createServer((request, response) => {
    // Any page and program can ask this port whatever it likes, and a tab of an earlier sign-in may come late.
    const asked = URL.parse(request.url ?? '/', 'http://127.0.0.1');
    response.setHeader('connection', 'close');
    if (asked?.pathname !== CALLBACK_PATH) {
      response.writeHead(404).end();
      return;
    }
    const { searchParams } = asked;
    const isOurs = searchParams.get('state') === state;
    response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE, () => isOurs && resolve(searchParams));
  });
  const port = await listenOnFirstFreePort(server, ports);
  return port === null ? null : { redirectUrl: ownAppRedirectUrl(port), answer, close: () => server.close() };
}

async function listenOnFirstFreePort(server: Server, ports: readonly number[]): Promise<number | null> {
  for (const port of ports) {
    try {
      server.listen(port, '127.0.0.1');
      // oxlint-disable-next-line no-await-in-loop -- the next one is needed only when this one is taken
      await once(server, 'listening');
      return (server.address() as AddressInfo).port;
    } catch {
      // Somebody else has it.
    }
  }
  return null;
}
