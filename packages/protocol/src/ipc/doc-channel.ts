// The messages with which a page's editor and the engine keep one shared text in step.
import { isObject } from '../util/objects.ts';
import { record, z } from '../util/schema.ts';
import { errorCode } from './rpc-error.ts';

/**
 * What the payload is: the window's state vector, the engine's answer to it, a Yjs update, an awareness update, the
 * page's text as it stands on disk, or the hash of the text that is about to stand there.
 */
export type DocMessageKind = 'sync-step-1' | 'sync-step-2' | 'update' | 'awareness' | 'on-disk' | 'writing';

export interface DocMessage {
  channel: 'doc';
  /** The handle that opening the document gave this window. */
  docId: string;
  kind: DocMessageKind;
  payload: Uint8Array;
}

export const isDocMessage = (message: unknown): message is DocMessage => isObject(message) && message.channel === 'doc';

export const encodeDocText = (text: string): Uint8Array => new TextEncoder().encode(text);
// A byte order mark is part of the text: dropping it would make the text differ from the file.
export const decodeDocText = (payload: Uint8Array): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(payload);

/**
 * The text that a window kept while the engine was down, the text on disk that it was based on, and the hash of a later
 * one that the engine had begun to write.
 */
export const DocSeed = record({ text: z.string(), base: z.string().optional(), writing: z.string().optional() });
export type DocSeed = z.infer<typeof DocSeed>;

/** The page changed on disk or was deleted while the window kept its text. */
export const REOPEN_CONFLICT = 'reopen-conflict';

export const ReopenConflictDetail = record({ onDisk: z.string().nullable() });
export type ReopenConflictDetail = z.infer<typeof ReopenConflictDetail>;

export const isReopenConflict = (error: unknown): error is Error =>
  error instanceof Error && errorCode(error) === REOPEN_CONFLICT;

export function reopenConflictDetail(error: unknown): ReopenConflictDetail | null {
  if (!isReopenConflict(error)) return null;
  return ReopenConflictDetail.safeParse((error as { data?: unknown }).data).data ?? null;
}
