import { createHash } from 'node:crypto';
import {
  PAGE_META_KEY,
  PAGE_TEXT_KEY,
  PAGE_WRITER_ENTRY,
  type PageWriter,
} from '@corvelane/protocol/model/pages/page-document';
import * as Y from 'yjs';
import { applyRuns, applyTextDiff, diffText, type Diff } from './text-diff.ts';

export const ORIGIN_LOCAL_EDITOR = 'local-editor';
export const ORIGIN_EXTERNAL = 'external';
export const ORIGIN_AGENT = 'agent';
const ORIGIN_LOAD = 'load';

/** Typing in one editor. The history counts it as the person's; it goes to every editor of the page but this one. */
export class EditorOrigin {
  readonly docId: string;
  constructor(docId: string) {
    this.docId = docId;
  }
}

const originName = (origin: unknown): string => {
  if (origin instanceof EditorOrigin) return ORIGIN_LOCAL_EDITOR;
  return typeof origin === 'string' ? origin : 'unknown';
};

/** Keystrokes of one writer are stamped no more often than this. */
const TYPING_STAMP_MS = 1000;

function nameAfter(state: Uint8Array, text: string, runs: readonly Diff[]): number {
  return createHash('sha1').update(state).update(text).update(JSON.stringify(runs)).digest().readUInt32LE();
}

export type TextDelta = readonly { retain?: number; insert?: string | object; delete?: number }[];

/** A page's text as a document that merges concurrent changes; the file on disk is rendered from it. */
export class YjsShadowDoc {
  // The library would draw a name that nobody reads, digit by digit, for each write of a closed page.
  readonly yDoc = new Y.Doc({ guid: 'page' });

  private constructor() {}

  /** The first document of a page, made of its file. */
  static seedFromText(text: string): YjsShadowDoc {
    const doc = new YjsShadowDoc();
    doc.takeFromFile(text, ORIGIN_LOAD);
    return doc;
  }

  static fromState(state: Uint8Array): YjsShadowDoc {
    const doc = new YjsShadowDoc();
    Y.applyUpdate(doc.yDoc, state, ORIGIN_LOAD);
    return doc;
  }

  static textOf(state: Uint8Array): string {
    const doc = YjsShadowDoc.fromState(state);
    const text = doc.text();
    doc.destroy();
    return text;
  }

  /** Whether one state has all that another has. */
  static holds(state: Uint8Array, other: Uint8Array): boolean {
    const doc = YjsShadowDoc.fromState(state);
    let isNew = false;
    doc.onUpdate(() => (isNew = true));
    doc.applyUpdate(other, ORIGIN_LOAD);
    doc.destroy();
    return !isNew;
  }

  static empty(): YjsShadowDoc {
    return new YjsShadowDoc();
  }

  get #text(): Y.Text {
    return this.yDoc.getText(PAGE_TEXT_KEY);
  }

  text(): string {
    return this.#text.toString();
  }

  setText(text: string, origin: string, writer?: PageWriter): boolean {
    return this.yDoc.transact(() => {
      const changed = applyTextDiff(this.#text, text);
      if (changed) this.#stamp(writer);
      return changed;
    }, origin);
  }

  applyDelta(delta: TextDelta, origin: string, writer?: PageWriter): void {
    if (delta.length === 0) return;
    this.yDoc.transact(() => {
      this.#text.applyDelta([...delta]);
      this.#stamp(writer);
    }, origin);
  }

  /**
   * Takes in what the page's file says. The new items are named after the document and the text: whoever takes the same
   * text into the same document, after a kill or on another device, makes the same items, and merging the two holds
   * nothing twice.
   */
  takeFromFile(text: string, origin = ORIGIN_EXTERNAL): boolean {
    const before = this.text();
    if (before === text) return false;
    const runs = diffText(before, text);
    const own = this.yDoc.clientID;
    this.yDoc.clientID = nameAfter(this.encode(), text, runs);
    try {
      this.yDoc.transact(() => applyRuns(this.#text, runs), origin);
    } finally {
      this.yDoc.clientID = own;
    }
    return true;
  }

  applyUpdate(update: Uint8Array, origin: unknown): void {
    Y.applyUpdate(this.yDoc, update, origin);
  }

  /** Takes a prepared edit, and names its writer when the text changed by it. */
  applyEdit(update: Uint8Array, origin: string, writer: PageWriter): void {
    const before = this.text();
    Y.applyUpdate(this.yDoc, update, origin);
    if (this.text() !== before) this.#stampAlone(writer);
  }

  /** Takes what was typed in an editor. */
  applyTyped(update: Uint8Array, origin: EditorOrigin, writer: PageWriter): void {
    Y.applyUpdate(this.yDoc, update, origin);
    const last = this.yDoc.getMap(PAGE_META_KEY).get(PAGE_WRITER_ENTRY) as PageWriter | undefined;
    const same = last?.actor.kind === writer.actor.kind && last.actor.id === writer.actor.id;
    const since = Date.parse(writer.at ?? '') - Date.parse(last?.at ?? '');
    if (!same || !(since < TYPING_STAMP_MS)) this.#stampAlone(writer);
  }

  /** Whether an update builds on items that this document lacks, and would wait for them. */
  wouldHold(update: Uint8Array): boolean {
    const copy = YjsShadowDoc.fromState(this.encode());
    Y.applyUpdate(copy.yDoc, update);
    const missing = Y.decodeUpdate(Y.diffUpdate(update, copy.stateVector()));
    copy.destroy();
    return missing.structs.some((struct) => !(struct instanceof Y.Skip));
  }

  /**
   * Whether both grew from one document. Merging two that did not would hold the text of both, which may be the same one
   * twice.
   */
  isRelatedTo(state: Uint8Array): boolean {
    const [mine, theirs] = [this.stateVector(), Y.encodeStateVectorFromUpdate(state)].map(Y.decodeStateVector);
    return mine!.size === 0 || theirs!.size === 0 || [...mine!.keys()].some((client) => theirs!.has(client));
  }

  /** Only what this work changes, without the rest of the document. */
  editBy(work: () => void): Uint8Array {
    const updates: Uint8Array[] = [];
    const stop = this.onUpdate((update) => updates.push(update));
    work();
    stop();
    return Y.mergeUpdates(updates);
  }

  encode(): Uint8Array {
    return Y.encodeStateAsUpdate(this.yDoc);
  }

  stateVector(): Uint8Array {
    return Y.encodeStateVector(this.yDoc);
  }

  diffFrom(stateVector: Uint8Array): Uint8Array {
    return Y.encodeStateAsUpdate(this.yDoc, stateVector);
  }

  onUpdate(listener: (update: Uint8Array, origin: unknown) => void): () => void {
    const listen = (update: Uint8Array, origin: unknown): void => listener(update, origin);
    this.yDoc.on('update', listen);
    return () => this.yDoc.off('update', listen);
  }

  /** Called for every transaction that changed the text. */
  onChange(listener: (origin: string) => void): () => void {
    const listen = (_event: unknown, { origin }: Y.Transaction): void => listener(originName(origin));
    this.#text.observe(listen);
    return () => this.#text.unobserve(listen);
  }

  destroy(): void {
    this.yDoc.destroy();
  }

  /**
   * A transaction of its own: the library counts one that took an update as remote, and would read the document's own
   * stamp in it as another client's write. Its origin is nobody's, so that every editor gets it: an editor that missed
   * one item of this document would wait for it before showing any later change.
   */
  #stampAlone(writer: PageWriter): void {
    this.yDoc.transact(() => this.#stamp(writer), 'stamp');
  }

  #stamp(writer?: PageWriter): void {
    if (writer) this.yDoc.getMap(PAGE_META_KEY).set(PAGE_WRITER_ENTRY, writer);
  }
}
