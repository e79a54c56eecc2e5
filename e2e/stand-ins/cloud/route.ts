// A route says what its requests and answers look like; the server holds both to it.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { z } from '@corvelane/protocol/util/schema';
import type { Person, Session } from './state.ts';

interface Received {
  readonly request: IncomingMessage;
  /** The named pieces of the path, decoded. */
  readonly params: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  /** As JSON when it says so, otherwise its bytes; undefined without any. */
  readonly body: unknown;
}

export interface Call<Body = unknown> extends Received {
  readonly body: Body;
  readonly session: Session;
  readonly person: Person;
}

export interface JsonRoute {
  readonly at: RouteAddress;
  readonly body: z.ZodType;
  readonly answer: z.ZodType;
  readonly act: (call: Call) => unknown;
  /** What leaves in place of the checked answer. */
  readonly last: ((answer: unknown) => unknown) | undefined;
}

export interface Reply {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}

/** Checks its request itself, and looks itself who asks. Without a reply it answers on the response. */
export interface PlainRoute {
  readonly at: RouteAddress;
  readonly serve: (received: Received, response: ServerResponse) => Reply | void | Promise<Reply | void>;
}

export type Route = JsonRoute | PlainRoute;

/** Neither a byte in the request nor one in the answer. */
export const nothing = z.undefined();

export function route<Body extends z.ZodType, Answer extends z.ZodType>(
  address: string,
  { body, answer, last }: { body?: Body; answer?: Answer; last?: (answer: z.output<Answer>) => unknown },
  act: (call: Call<z.output<Body>>) => z.input<Answer> | Promise<z.input<Answer>>,
): JsonRoute {
  return {
    at: routeAddress(address),
    body: body ?? nothing,
    answer: answer ?? nothing,
    act: act as JsonRoute['act'],
    last: last as JsonRoute['last'],
  };
}

export const plainRoute = (address: string, serve: PlainRoute['serve']): PlainRoute => ({
  at: routeAddress(address),
  serve,
});

/** Gives the named pieces of a fitting request's path. */
export type RouteAddress = (method: string, path: string) => Record<string, string> | null;

/** "GET /api/threads/:threadId"; "*" stands for any piece or method, and at the end for all that follows. */
export function routeAddress(address: string): RouteAddress {
  const [method = '*', pattern = ''] = address.split(' ');
  const pieces = pattern
    .replace(/[.+?^${}()|[\]\\]/g, '\\$&')
    .replace(/\*$/, '.+')
    .replaceAll('*', '[^/]+')
    .replace(/:(\w+)/g, '(?<$1>[^/]+)');
  const expression = new RegExp(`^${pieces}$`);
  return (asked, path) => {
    const match = method === '*' || method === asked ? expression.exec(path) : null;
    if (!match) return null;
    return Object.fromEntries(Object.entries(match.groups ?? {}).map(([key, text]) => [key, decodeURIComponent(text)]));
  };
}
