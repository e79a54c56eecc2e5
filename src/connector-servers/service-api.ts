// Asks a chat service on behalf of a bot. What goes wrong is told in a sentence of ours: a token can stand in an address
// or a header, and what the libraries say quotes both.
import { setTimeout as pause } from 'node:timers/promises';
import { systemReason } from '@corvelane/protocol/util/system-reason';
import { z } from 'zod';

// Together less than the minute that an agent waits for a tool.
const ANSWER_MS = 15_000;
const LONGEST_PAUSE_S = 5;
const MOST_TRIES = 3;

export interface ServiceApi {
  readonly name: string;
  readonly address: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** Reads why the service refuses a request, and how many seconds it wants to be left alone. */
  readonly Refusal: z.ZodType<{ reason: string; wait: number | undefined }>;
}

export class ServiceRefusal extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export interface ServiceRequest {
  method?: 'GET' | 'POST' | 'PUT';
  path: string;
  body?: unknown;
}

/** The answer as the schema reads it. */
export async function askService<Schema extends z.ZodType>(
  api: ServiceApi,
  { method = 'GET', path, body }: ServiceRequest,
  schema: Schema,
): Promise<z.infer<Schema>> {
  for (let left = MOST_TRIES; ; left--) {
    const { ok, status, answer } = await exchange(api, method, path, body);
    if (ok) {
      const read = schema.safeParse(answer);
      if (read.success) return read.data;
      throw new Error(`${api.name} answered with something that this connector does not know.`);
    }
    const { reason = `status ${status}`, wait } = api.Refusal.safeParse(answer).data ?? {};
    if (status !== 429) throw new ServiceRefusal(`${api.name} refused this: ${reason}`, status);
    if (wait === undefined || wait > LONGEST_PAUSE_S || left === 1) {
      const when = wait === undefined ? 'later' : `in ${Math.ceil(wait)} seconds`;
      throw new ServiceRefusal(`${api.name} was asked too often. Try again ${when}.`, status);
    }
    await pause(wait * 1000);
  }
}

async function exchange({ name, address, headers }: ServiceApi, method: string, path: string, body: unknown) {
  try {
    const response = await fetch(address + path, {
      method,
      headers: { ...headers, ...(body !== undefined && { 'Content-Type': 'application/json' }) },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      redirect: 'error', // another place must not get the token
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    const text = await response.text();
    return { ok: response.ok, status: response.status, answer: parsed(text) };
  } catch (error) {
    throw new Error(`${name} cannot be reached: ${systemReason(error) ?? 'the connection broke off'}.`);
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
