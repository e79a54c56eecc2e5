import { randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { admits, type UiGate } from './gate.ts';
import { listenOnLoopback } from './listen.ts';
import { grantAccess, type OriginAccess, type TakeSocket } from './origin-access.ts';
import { pageScript } from './page-script.ts';
import { wireAddress, type Place } from './wire-address.ts';
import { schemeAddress } from './scheme-address.ts';
import { uiAnswer } from './ui-files.ts';

// An import would touch all that the module exports, and thereby load a whole web client: 40 ms before the browser starts.
const { createServer } = process.getBuiltinModule('node:http');

export interface Answer {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | ReadableStream<Uint8Array>;
}

/** A request for a scheme address, with host and path (and query) exactly as in `scheme://host/path`. */
export interface Ask {
  method: string;
  host: string;
  path: string;
  range?: string;
  /** Fires when nobody waits for the answer any more. */
  signal: AbortSignal;
}

type SchemeServer = (ask: Ask) => Promise<Answer>;
type Scheme = 'cvl-asset' | 'cvl-attachment' | 'cvl-sandbox';

/** The one server behind all windows: the built interface and the addresses of our own schemes. */
export interface Origin {
  readonly port: number;
  serve(scheme: Scheme, server: SchemeServer): void;
  close(): Promise<void>;
}

const TICKET_LIFE_MS = 60_000;

interface OriginOptions {
  uiFolder: string;
  /** Holds pages that must show even where the interface's own files are missing. */
  spareFolder?: string;
  /** The port belongs to the browser's storage too, so ask for the one of the last launch again. */
  preferredPort?: number;
}

export async function openOrigin(options: OriginOptions): Promise<Origin> {
  const origin = new LoopbackOrigin(options);
  await origin.open(options.preferredPort);
  grantAccess(origin, origin.access());
  return origin;
}

class LoopbackOrigin implements Origin {
  readonly #uiFolder: string;
  readonly #spareFolder: string | undefined;
  readonly #servers: readonly [Server, Server] = [this.#server(), this.#server()];
  readonly #schemes = new Map<string, SchemeServer>();
  readonly #tickets = new Map<string, TakeSocket>();
  #place: Place = { port: 0, key: randomBytes(16).toString('hex') };
  #gate: UiGate = { host: '', cookieName: 'corvelane', secret: randomBytes(32).toString('hex') };

  constructor({ uiFolder, spareFolder }: OriginOptions) {
    this.#uiFolder = uiFolder;
    this.#spareFolder = spareFolder;
  }

  get port(): number {
    return this.#place.port;
  }

  async open(preferredPort?: number): Promise<void> {
    const port = await listenOnLoopback(...this.#servers, preferredPort);
    this.#place = { ...this.#place, port };
    this.#gate = { ...this.#gate, host: `corvelane.localhost:${port}` };
  }

  serve(scheme: Scheme, server: SchemeServer): void {
    this.#schemes.set(scheme, server);
  }

  close(): Promise<void> {
    this.#tickets.clear();
    for (const server of this.#servers) {
      // Its "close" event would wait for the sockets that other processes have taken over.
      server.close();
      server.closeAllConnections();
    }
    return Promise.resolve();
  }

  access(): OriginAccess {
    const place = this.#place;
    const { host, cookieName, secret } = this.#gate;
    const uiOrigin = `http://${host}`;
    return {
      port: place.port,
      uiOrigin,
      startAddress: `${uiOrigin}/start`,
      cookie: { name: cookieName, value: secret, domain: 'corvelane.localhost' },
      pageAddress: (page, fragment) => `${uiOrigin}/${page}${fragment ? `#${fragment}` : ''}`,
      owns: (address) => URL.parse(address)?.origin === uiOrigin || schemeAddress(address, place) !== address,
      toWire: (address) => wireAddress(address, place),
      toScheme: (address) => schemeAddress(address, place),
      // Other frames must not learn the key.
      get schemeScript() {
        const translateSchemes = pageScript(new URL('../../page/schemes.ts', import.meta.url), 'translateSchemes');
        return `if (location.origin === '${uiOrigin}') ${translateSchemes}(${JSON.stringify(place)});`;
      },
      ticket: (take) => `ws://${host}${this.#ticket(take)}`,
    };
  }

  #server(): Server {
    const server = createServer(
      { requireHostHeader: false },
      (request, response) => void this.#serve(request, response),
    );
    server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) =>
      this.#upgrade(request, socket, head),
    );
    return server;
  }

  /** Nothing waits for this, so whatever fails ends here: the browser gets an error, the log a line. */
  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const left = new AbortController();
    response.once('close', () => left.abort());
    try {
      await send(response, await this.#answer(request, left.signal));
    } catch (error) {
      if (left.signal.aborted) return;
      console.error(`A request of the window could not be served: ${String(error)}`);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }

  async #answer(request: IncomingMessage, signal: AbortSignal): Promise<Answer> {
    const { method = 'GET', url = '/', headers } = request;
    const [, scheme = '', host = '', path = ''] =
      /^(cvl-[a-z]+):\/\/([^/]*)(.*)$/.exec(schemeAddress(`http://${headers.host}${url}`, this.#place)) ?? [];
    if (scheme) {
      const ask = { method, host, path, signal, ...(headers.range && { range: headers.range }) };
      return guarded(scheme, (await this.#schemes.get(scheme)?.(ask)) ?? { status: 404 });
    }
    if (headers.host === this.#gate.host && /^\/start(\?|$)/.test(url)) return startPage(url);
    if (!admits(headers, this.#gate, 'request')) return { status: 403 };
    if (method !== 'GET' && method !== 'HEAD') return { status: 405 };
    const answerFrom = (folder: string): Promise<Answer> => uiAnswer(folder, url, this.port, headers['if-none-match']);
    const answer = await answerFrom(this.#uiFolder);
    return answer.status === 404 && this.#spareFolder ? answerFrom(this.#spareFolder) : answer;
  }

  #ticket(take: TakeSocket): string {
    const path = `/port/${randomBytes(16).toString('hex')}`;
    this.#tickets.set(path, take);
    setTimeout(() => this.#tickets.delete(path), TICKET_LIFE_MS).unref();
    return path;
  }

  #upgrade(request: IncomingMessage, socket: Socket, head: Buffer): void {
    const { method = '', url = '', headers } = request;
    const take = admits(headers, this.#gate, 'socket') ? this.#tickets.get(url) : undefined;
    if (take) {
      this.#tickets.delete(url);
      take({ method, url, headers }, head, socket);
    } else {
      socket.on('error', () => {}); // whoever was refused may be gone already
      socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n');
    }
  }
}

/** Shown for the moment until the window has its secret, in the colour that the query may give. */
function startPage(url: string): Answer {
  const asked = new URLSearchParams(url.split('?')[1]).get('background') ?? '';
  const background = /^#[0-9a-f]{3,8}$/i.test(asked) ? asked : '#f7f7f6';
  return {
    status: 200,
    headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' },
    body: `<!doctype html><title>Corvelane</title><link rel="icon" href="data:,"><style>html{background:${background}}</style>`,
  };
}

/**
 * What every answer of a scheme needs, whoever gave it: no copy in the browser's cache, and no scripts in a person's
 * files, which would share an origin with all others. Sandbox documents have an origin each.
 */
function guarded(scheme: string, answer: Answer): Answer {
  const headers = new Headers({ 'cache-control': 'no-store', ...answer.headers });
  const mayRun = /html|xml/.test(headers.get('content-type') ?? '') && scheme !== 'cvl-sandbox';
  if (mayRun) headers.set('content-security-policy', "script-src 'none'");
  return { ...answer, headers: Object.fromEntries(headers) };
}

async function send(response: ServerResponse, { status, headers, body }: Answer): Promise<void> {
  response.writeHead(status, { 'x-content-type-options': 'nosniff', ...headers });
  if (!(body instanceof ReadableStream)) {
    response.end(body);
  } else if (response.req.method === 'HEAD') {
    await body.cancel();
    response.end();
  } else {
    await pipeline(Readable.fromWeb(body as import('node:stream/web').ReadableStream), response);
  }
}
