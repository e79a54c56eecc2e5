// The messages with which a page's editor and the engine keep one shared text in step.
import { isObject } from '../util/objects.ts';
import { record, z } from '../util/schema.ts';
import { TextChange } from '../util/text-change.ts';
import { errorCode } from './rpc-error.ts';
import { Bytes } from './shared-fields.ts';

/**
 * What the payload is: the window's state vector, the engine's answer to it, a Yjs update, an awareness update, the
 * page's text as it stands on disk, what changed there since the last time, or where the page stands. With "put-back" the
 * window asks for a page that is gone to be written again.
 */
export type DocMessageKind =
  | 'sync-step-1'
  | 'sync-step-2'
  | 'update'
  | 'awareness'
  | 'on-disk'
  | 'on-disk-change'
  | 'place'
  | 'put-back';

export interface DocMessage {
  channel: 'doc';
  /** The handle that opening the document gave this window. */
  docId: string;
  kind: DocMessageKind;
  payload: Uint8Array;
}

export const isDocMessage = (message: unknown): message is DocMessage => isObject(message) && message.channel === 'doc';

export const encodeDocText = (text: string): Uint8Array => new TextEncoder().encode(text);
// A text may begin with the sign of a byte-order mark: without it the window's would differ from the engine's.
export const decodeDocText = (payload: Uint8Array): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(payload);

export const encodeDocChange = (change: TextChange): Uint8Array => encodeDocText(JSON.stringify(change));
export const decodeDocChange = (payload: Uint8Array): TextChange =>
  TextChange.parse(JSON.parse(decodeDocText(payload)));

/** Whether an open page is in its file, and if not, why. */
export const PagePlace = z.enum(['here', 'full', 'read-only', 'unreadable', 'unwritable', 'gone']);
export type PagePlace = z.infer<typeof PagePlace>;

export const DocPlace = record({
  place: PagePlace,
  path: z.string(),
  /** The page was deleted in the application. */
  deleted: z.literal(true).optional(),
});
export type DocPlace = z.infer<typeof DocPlace>;

export const encodeDocPlace = (place: DocPlace): Uint8Array => encodeDocText(JSON.stringify(place));
export const decodeDocPlace = (payload: Uint8Array): DocPlace => DocPlace.parse(JSON.parse(decodeDocText(payload)));

/** The text that a window kept, and what it knows of it. */
export const DocSeed = record({
  text: z.string(),
  /** What the page's file said when the text was last compared with it. Without it the text is to replace the file's. */
  base: z.string().optional(),
  /** The window's document, by which the engine knows what it has already. */
  document: Bytes.optional(),
});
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
