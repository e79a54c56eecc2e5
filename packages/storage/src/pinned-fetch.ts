import { lookup } from 'node:dns/promises';
import { isObject, textField, type FetchReach } from '@corvelane/protocol';
import {
  addressKind,
  ipLiteralOf,
  namesNonPublicAddress,
  type AddressKind,
} from '@corvelane/protocol/model/network/addresses';
import { CvlError, networkError, PluginFetchDeniedError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { readCappedBody } from './capped-body.ts';
import { sendPinned, type HopAnswer, type HopRequest } from './pinned-request.ts';
import { reasonOf } from './reason-of.ts';

export const MAX_RESPONSE_BODY_BYTES = 1024 * 1024;
const PLUGIN_FETCH_TIMEOUT_MS = 30_000;
/** The first request counts as well. */
const MAX_REDIRECT_HOPS = 20;
const REDIRECT_STATUSES: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);

export interface PluginFetchInit {
  method?: string | undefined;
  headers?: Record<string, string> | undefined;
  body?: string | Uint8Array | undefined;
}

export interface PluginFetchOptions {
  /** For everything together: names, connections, redirects and the body. */
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
  /** Cuts a longer body there. Without it a body over `MAX_RESPONSE_BODY_BYTES` is refused. */
  maxBodyBytes?: number | undefined;
  /** Answers a redirect as it came, for a caller that decides about the next address itself. */
  redirect?: 'manual' | undefined;
  /** Every address of a host name; the system's resolver when absent. */
  resolve?: ((host: string) => Promise<readonly string[]>) | undefined;
}

/** "near" is whatever is not public, also what no permission covers: only a person's yes to this one request opens it. */
export type RequestReach = FetchReach | 'near';

/** Says how far a request to this address may reach, or nothing when it may not be sent. Asked before every hop. */
type FetchAuthorizer = (url: string) => RequestReach | null | undefined;

export class PluginFetchResponse {
  readonly status: number;
  readonly statusText: string;
  readonly headers: Record<string, string>;
  /** Where the redirects ended. */
  readonly url: string;
  readonly bodyBytes: Uint8Array;
  #bodyText: string | undefined;

  constructor({ status, statusText, headers }: HopAnswer, url: string, bodyBytes: Uint8Array) {
    this.status = status;
    this.statusText = statusText;
    this.headers = Object.fromEntries(headers);
    this.url = url;
    this.bodyBytes = bodyBytes;
  }

  get ok(): boolean {
    return this.status >= 200 && this.status < 300;
  }

  get bodyText(): string {
    return (this.#bodyText ??= new TextDecoder().decode(this.bodyBytes));
  }

  async text(): Promise<string> {
    return this.bodyText;
  }

  async json(): Promise<unknown> {
    return JSON.parse(this.bodyText);
  }
}

/**
 * Fetches for code that is not trusted. Each address is authorised, its host's addresses are looked up once and must
 * all have the granted reach, and the connection can go nowhere else, whatever the name says a moment later.
 */
export async function pluginFetch(
  url: string,
  init: PluginFetchInit,
  authorize: FetchAuthorizer,
  options: PluginFetchOptions = {},
): Promise<PluginFetchResponse> {
  const { timeoutMs = PLUGIN_FETCH_TIMEOUT_MS, maxBodyBytes, redirect, resolve = resolveHost } = options;
  const deadline = AbortSignal.timeout(timeoutMs);
  const signal = options.signal ? AbortSignal.any([deadline, options.signal]) : deadline;
  let address = url;
  try {
    let request: HopRequest = { method: init.method ?? 'GET', headers: new Headers(init.headers), body: init.body };
    for (let hop = 1; hop <= MAX_REDIRECT_HOPS; hop++) {
      const addresses = await vettedAddresses(address, authorize(address), (host) =>
        unlessAborted(signal, resolve(host)),
      );
      const answer = await sendPinned(new URL(address), request, addresses, signal);
      try {
        const next = redirect === 'manual' ? null : redirectTarget(address, answer);
        if (!next) return new PluginFetchResponse(answer, address, await readBody(answer, maxBodyBytes));
        request = redirected(request, answer.status, next.origin === new URL(address).origin);
        address = next.href;
      } finally {
        answer.close();
      }
    }
  } catch (error) {
    if (error instanceof CvlError) throw error;
    throw Object.assign(transportError(error, address, deadline, timeoutMs), { cause: error });
  }
  throw networkError(`too many redirects fetching "${url}"`);
}

async function vettedAddresses(
  address: string,
  reach: RequestReach | null | undefined,
  resolve: (host: string) => Promise<readonly string[]>,
): Promise<readonly string[]> {
  const host = hostOf(address);
  if (!reach) throw new PluginFetchDeniedError(`network access to "${host}" is not permitted`, host);
  const literal = ipLiteralOf(new URL(address).hostname);
  const addresses = literal ? [literal] : await resolve(host);
  if (addresses.length > 0 && addresses.every((each) => isWithin(reach, addressKind(each)))) return addresses;
  const elsewhere = reach === 'public' ? 'a private address' : 'an address outside this computer and its network';
  throw new PluginFetchDeniedError(`network access to "${host}" resolves to ${elsewhere} and is refused`, host);
}

const isWithin = (reach: RequestReach, kind: AddressKind | null): boolean =>
  reach === 'near' ? kind !== null && kind !== 'public' : kind === reach;

/** Whether a host is known to be on this computer or near it. For fetches of others, whose connections nobody pins. */
export async function isNear(host: string, resolve = resolveHost): Promise<boolean> {
  if (namesNonPublicAddress(host)) return true;
  const addresses = await resolve(host).catch(() => []);
  return addresses.some((address) => isWithin('near', addressKind(address)));
}

async function resolveHost(host: string): Promise<string[]> {
  return (await lookup(host, { all: true })).map(({ address }) => address);
}

/** Looking up a name cannot be stopped, only be left behind. */
async function unlessAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const abort = (): void => reject(signal.reason as Error);
  signal.addEventListener('abort', abort, { once: true });
  if (signal.aborted) abort();
  try {
    return await Promise.race([work, aborted]);
  } finally {
    signal.removeEventListener('abort', abort);
  }
}

async function readBody(answer: HopAnswer, maxBytes: number | undefined): Promise<Uint8Array> {
  const tooBig = (): Error =>
    new CvlError(`response body exceeds the ${MAX_RESPONSE_BODY_BYTES}-byte boundary ceiling`, 'marshal-size');
  return readCappedBody(answer, maxBytes ?? MAX_RESPONSE_BODY_BYTES, tooBig, maxBytes !== undefined);
}

function redirectTarget(address: string, { status, headers }: HopAnswer): URL | null {
  const location = headers.get('location');
  if (location === null || !REDIRECT_STATUSES.has(status)) return null;
  // Headers arrive byte by byte, and some sites write their addresses in UTF-8.
  const target = URL.parse(Buffer.from(location, 'latin1').toString(), address);
  if (target) return target;
  throw networkError(`"${hostOf(address)}" redirected to a location that is not a URL: "${location}"`);
}

/** The request as it goes on after a redirect. Another site gets neither a sign-in nor cookies meant for the first. */
function redirected({ method, headers, body }: HopRequest, status: number, sameOrigin: boolean): HopRequest {
  const kept = new Headers(headers);
  const dropped = sameOrigin ? [] : ['authorization', 'proxy-authorization', 'cookie'];
  const becomesGet = status === 303 || ((status === 301 || status === 302) && method === 'POST');
  if (becomesGet) dropped.push('content-type', 'content-length');
  for (const name of dropped) kept.delete(name);
  return becomesGet ? { method: 'GET', headers: kept, body: undefined } : { method, headers: kept, body };
}

const hostOf = (address: string): string => URL.parse(address)?.hostname || address;

function transportError(error: unknown, address: string, deadline: AbortSignal, timeoutMs: number): CvlError {
  const request = `network request to "${hostOf(address)}"`;
  if (!deadline.aborted) return networkError(`${request} failed: ${transportReason(error)}`);
  if (error === deadline.reason) return networkError(`${request} timed out after ${timeoutMs} ms`);
  return networkError(`${request} failed at the ${timeoutMs} ms deadline: ${transportReason(error)}`);
}

/** Says only that the socket failed, so a cause that knows more is better. */
const SOCKET_FAILED = 'ECONNRESET';
const CAUSES_READ = 4;

function transportReason(failure: unknown): string {
  const codes: string[] = [];
  let cause = failure;
  for (let level = 0; level < CAUSES_READ && isObject(cause); level++) {
    const code = textField(cause, 'code');
    if (code !== undefined) codes.push(code);
    cause = cause.cause;
  }
  if (codes.length === 0) return reasonOf(failure);
  return codes.find((code) => code !== SOCKET_FAILED) ?? 'the connection was reset';
}
