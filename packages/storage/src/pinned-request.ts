import type { IncomingMessage } from 'node:http';
import { isIP, type LookupFunction } from 'node:net';
import { pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';

// An import would touch all that these export, and thereby load a whole web client into every start.
const [http, https] = [process.getBuiltinModule('node:http'), process.getBuiltinModule('node:https')];

export interface HopRequest {
  method: string;
  headers: Headers;
  body: string | Uint8Array | undefined;
}

export interface HopAnswer {
  status: number;
  statusText: string;
  headers: Headers;
  body: Readable | null;
  /** Closes the connection, whatever was read. */
  close(): void;
}

/** Headers that belong to the connection. A "host" of the caller's would reach another site than the vetted one. */
const CONNECTION_HEADERS = [
  'connection',
  'content-length',
  'expect',
  'host',
  'keep-alive',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
];
/** Methods that `fetch` refuses as well: they open tunnels, or show headers that are kept from the caller. */
const REFUSED_METHOD = /^(?:connect|trace|track)$/i;
const DECODERS = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
} as const;

/** Sends one request over a connection of its own, which can only lead to the vetted addresses. */
export async function sendPinned(
  url: URL,
  { method, headers, body }: HopRequest,
  vetted: readonly string[],
  signal: AbortSignal,
): Promise<HopAnswer> {
  if (REFUSED_METHOD.test(method)) throw new Error(`the method ${method} is not supported`);
  const { Agent, request } = url.protocol === 'https:' ? https : http;
  const agent = new Agent({ keepAlive: false });
  const own = new Headers({ accept: '*/*', 'accept-encoding': 'gzip, br', 'user-agent': 'corvelane' });
  for (const [name, value] of headers) if (!CONNECTION_HEADERS.includes(name)) own.set(name, value);

  const sent = request(url, { method, agent, headers: Object.fromEntries(own), lookup: answerOnly(vetted) });
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  let message: IncomingMessage | undefined;
  const abort = (): void => void (message ?? sent).destroy(signal.reason as Error);
  const close = (): void => {
    signal.removeEventListener('abort', abort);
    message?.destroy();
    sent.destroy();
    agent.destroy();
  };
  // The listener stays: a connection may fail once more after its request has.
  sent.on('error', reject);
  sent.on('response', resolve);
  signal.addEventListener('abort', abort, { once: true });
  if (signal.aborted) abort();
  sent.end(body);
  try {
    message = await promise;
  } catch (error) {
    close();
    throw error;
  }
  const { statusCode: status = 0, statusMessage: statusText = '' } = message;
  const answered = headersOf(message);
  const isEmpty = method === 'HEAD' || status === 204 || status === 304;
  return { status, statusText, headers: answered, body: isEmpty ? null : decoded(message, answered), close };
}

function answerOnly(vetted: readonly string[]): LookupFunction {
  const addresses = vetted.map((address) => ({ address, family: isIP(address) === 6 ? 6 : 4 }));
  return (_hostname, { all }, callback) => {
    const [first] = addresses;
    if (!first) {
      const nothing = Object.assign(new Error('no vetted address to connect to'), { code: 'ENOTFOUND' });
      callback(nothing, '');
    } else if (all) callback(null, addresses);
    else callback(null, first.address, first.family);
  };
}

function headersOf(message: IncomingMessage): Headers {
  const headers = new Headers();
  for (const [name, values] of Object.entries(message.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  return headers;
}

function decoded(message: IncomingMessage, headers: Headers): Readable {
  const encoding = headers.get('content-encoding')?.trim().toLowerCase() ?? '';
  const decoder = Object.hasOwn(DECODERS, encoding) ? DECODERS[encoding as keyof typeof DECODERS]() : null;
  // A failure of either stream shows to whoever reads the decoder.
  return decoder ? pipeline(message, decoder, () => undefined) : message;
}
