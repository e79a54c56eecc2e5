import type { Actor } from '@corvelane/protocol';
import type { TextEncoding } from '@corvelane/protocol/util/file-text';
import { ORIGIN_AGENT, type YjsShadowDoc } from '../../documents/shadow-doc.ts';
import type { Stamp } from '../../history/change-groups.ts';
import { type EngineState, stamp } from '../state.ts';

export interface WriteThroughOptions extends Stamp {
  /** "immediate" records the change at once; otherwise the caller keeps the history itself. */
  checkpoint?: 'immediate' | 'none';
  /** The name must be free. */
  create?: boolean;
  /** The text goes to the end of what the file says when the write has its turn. */
  append?: boolean | undefined;
  /** The text that the caller last read. */
  basedOn?: string | undefined;
  writtenAt?: string;
  /** A prepared edit of the page's document, applied instead of replacing the text. */
  edit?: Uint8Array;
  /** The saved document of a page that comes back from the trash. */
  document?: Uint8Array | undefined;
  restoring?: string;
  restoringId?: string | undefined;
  /** The name was in the workspace before, or is made from one that was: other programs allow more than people may choose here. */
  keepsName?: boolean;
  /** Of a new file; one that is there keeps its own. */
  encoding?: TextEncoding | undefined;
}

/** A write on its way, with the moment that it is said to have been made. */
export type TimedOptions = WriteThroughOptions & { writtenAt: string };

/** The page's document lacks the text that a prepared edit builds on. */
export class EditWouldWait extends Error {}

/** Puts a text, or a prepared edit, into the document of a page. */
export function changeDocument(
  engine: EngineState,
  document: YjsShadowDoc,
  text: string,
  actor: Actor,
  { edit, writtenAt }: WriteThroughOptions,
): void {
  const origin = actor.kind === 'agent' ? ORIGIN_AGENT : `write:${actor.kind}`;
  const writer = stamp(engine, actor, writtenAt);
  if (edit) document.applyEdit(edit, origin, writer);
  else document.setText(text, origin, writer);
}
