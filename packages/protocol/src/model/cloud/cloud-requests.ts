// Under which credential requests go to the cloud, how it refuses them, and how leniently its answers are read.
import { record, z } from '../../util/schema.ts';
import { CommandError, type CommandErrorCode } from './cloud-resources.ts';
import { SAFE_ID } from '../vocabulary.ts';

/** A signed-in person's session on this device. */
export interface DeviceCredential {
  api: string;
  cookie: string;
  appVersion?: string;
}

interface RunCredential {
  api: string;
  runToken: string;
}

export type CloudCredential = DeviceCredential | RunCredential;

export const APP_VERSION_HEADER = 'x-corvelane-app-version';

export function credentialHeaders(credential: CloudCredential): Record<string, string> {
  if (!('cookie' in credential)) return { authorization: `Bearer ${credential.runToken}` };
  const { cookie, appVersion } = credential;
  return { cookie, ...(appVersion === undefined ? {} : { [APP_VERSION_HEADER]: appVersion }) };
}

/** What the live documents' relay admits the credential by. */
export const relayToken = (credential: CloudCredential): string =>
  'cookie' in credential ? credential.cookie : credential.runToken;

/** An id as a piece of a request's path. Any other text could lead the request, with its session, somewhere else. */
export function pathId(id: string): string {
  if (!SAFE_ID.test(id)) throw new Error(`${JSON.stringify(id)} cannot stand in a request's address`);
  return id;
}

export const MAX_JSON_BODY_BYTES = 8 * 1024 * 1024;
export const MAX_GATEWAY_BODY_BYTES = 50 * 1024 * 1024;

/** Refusals of the request as such, not of what it asks for. */
export const RequestRefusalCode = z.enum(['APP_UPDATE_REQUIRED', 'UNSUPPORTED_VERSION', 'INVALID_REQUEST']);
export type RequestRefusalCode = z.infer<typeof RequestRefusalCode>;
export const RequestRefusal = record({ code: RequestRefusalCode });
export type RequestRefusal = z.infer<typeof RequestRefusal>;

/** The cloud refused the credential: the person is signed out. */
export class SessionRefused extends Error {
  override readonly name = 'SessionRefused';

  constructor() {
    super('the cloud refused the session');
  }
}

export class CloudRefused extends Error {
  override readonly name = 'CloudRefused';
  readonly status: number;
  readonly code: CommandErrorCode | null;
  /** The cloud's own sentence. */
  readonly detail: string | null;
  readonly request: RequestRefusalCode | null;

  constructor(status: number, error: CommandError | null, request: RequestRefusalCode | null) {
    super(error ? `the request was refused: ${error.code}` : `the request was answered ${status}`);
    this.status = status;
    this.code = error?.code ?? null;
    this.detail = error?.message ?? null;
    this.request = request;
  }
}

export function cloudRefusedFrom(status: number, body: unknown): CloudRefused {
  const command = safeReadAnswer(CommandError, body);
  if (command.success) return new CloudRefused(status, command.data, null);
  const request = RequestRefusal.safeParse(body);
  return new CloudRefused(status, null, request.success ? request.data.code : null);
}

/** Reads an answer without the keys that a newer cloud added to strict records. */
export function safeReadAnswer<Schema extends z.ZodType>(
  schema: Schema,
  answer: unknown,
): z.ZodSafeParseResult<z.output<Schema>> {
  const asItCame = schema.safeParse(answer);
  const added = asItCame.error?.issues.filter((issue) => issue.code === 'unrecognized_keys') ?? [];
  if (added.length === 0) return asItCame;
  const known = structuredClone(answer);
  for (const { path, keys } of added) {
    const holder = path.reduce<unknown>(
      (value, step) => (value instanceof Object ? Reflect.get(value, step) : null),
      known,
    );
    if (holder instanceof Object) for (const key of keys) Reflect.deleteProperty(holder, key);
  }
  return schema.safeParse(known);
}

export function readAnswer<Schema extends z.ZodType>(schema: Schema, answer: unknown): z.output<Schema> {
  const read = safeReadAnswer(schema, answer);
  if (!read.success) throw read.error;
  return read.data;
}

/** Why a provider key was not saved, once a refused session is ruled out. */
export const providerKeyRefusal = (error: unknown): CommandErrorCode | 'unreachable' =>
  (error instanceof CloudRefused && error.code) || 'unreachable';
