// The one way by which JSON requests go to the cloud.
import { setTimeout as pause } from 'node:timers/promises';
import {
  type CloudCredential,
  CloudRefused,
  cloudRefusedFrom,
  credentialHeaders,
  readAnswer,
  SessionRefused,
} from '@corvelane/protocol/model/cloud/cloud-requests';
import { z } from '@corvelane/protocol/util/schema';
import { parseJson } from '../json-file.ts';
import { CommandRefused } from './failures.ts';

/** How often one request is sent again because the cloud asked for patience. */
const RATE_LIMIT_WAITS = 3;
const LONGEST_WAIT_SECONDS = 60;

export interface CloudCall {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  body?: object;
  /** Breaks the request off, however long the cloud takes. */
  signal?: AbortSignal | undefined;
}

/** For requests that are answered with no text at all. */
export const NO_ANSWER = z.undefined();

export async function cloudRequest<Schema extends z.ZodType>(
  credential: CloudCredential,
  path: string,
  { method, body, signal }: CloudCall,
  schema: Schema,
): Promise<z.output<Schema>> {
  const headers = credentialHeaders(credential);
  if (method !== 'POST' || body) headers['content-type'] = 'application/json';
  // Nothing of ours answers with a redirect, and a followed one could carry the body to somebody else.
  const init: RequestInit = {
    method,
    headers,
    redirect: 'manual',
    ...(body && { body: JSON.stringify(body) }),
    ...(signal && { signal }),
  };
  const answer = await patiently(() => fetch(credential.api + path, init));
  const text = await answer.text();
  if (answer.status === 401) throw new SessionRefused();
  if (!answer.ok) {
    const refusal = parseJson(text);
    throw cloudRefusedFrom(answer.status, refusal.ok ? refusal.value : undefined);
  }
  return readAnswer(schema, text === '' ? undefined : JSON.parse(text));
}

async function patiently(send: () => Promise<Response>): Promise<Response> {
  for (let waits = 0; ; waits++) {
    const answer = await send();
    const seconds = answer.status === 429 && waits < RATE_LIMIT_WAITS ? waitAskedFor(answer) : null;
    if (seconds === null) return answer;
    await answer.body?.cancel();
    await pause(seconds * 1000);
  }
}

function waitAskedFor({ headers }: Response): number | null {
  const seconds = Number(headers.get('retry-after')?.trim() || Number.NaN);
  return seconds >= 0 && seconds <= LONGEST_WAIT_SECONDS ? seconds : null;
}

/** Sends requests of one session, until the signal ends them. */
export type CloudCalls = ReturnType<typeof cloudCalls>;
export const cloudCalls =
  (credential: CloudCredential, signal?: AbortSignal) =>
  <Schema extends z.ZodType>(path: string, call: CloudCall, schema: Schema): Promise<z.output<Schema>> =>
    cloudRequest(credential, path, { ...call, signal }, schema);

/** The same for commands, whose refusals name what the cloud holds against them. */
export function commandCalls(credential: CloudCredential, signal?: AbortSignal): CloudCalls {
  const calls = cloudCalls(credential, signal);
  return async (path, call, schema) => {
    try {
      return await calls(path, call, schema);
    } catch (error) {
      throw error instanceof CloudRefused && error.code ? new CommandRefused(error.code) : error;
    }
  };
}

/** Free text as one piece of a request's path. */
export function pathText(text: string): string {
  // Every server takes these for steps, however they are written.
  if (text === '' || text === '.' || text === '..') {
    throw new Error(`${JSON.stringify(text)} cannot stand in a request's address`);
  }
  return encodeURIComponent(text);
}
