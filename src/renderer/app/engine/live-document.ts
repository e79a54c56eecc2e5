import { signal } from '@angular/core';
import {
  decodeDocChange,
  decodeDocPlace,
  decodeDocText,
  type DocMessage,
  type DocMessageKind,
  type DocPlace,
  type DocSeed,
  isReopenConflict,
  type PagePlace,
  reopenConflictDetail,
  type ReopenConflictDetail,
} from '@corvelane/protocol/ipc/doc-channel';
import { PAGE_TEXT_KEY } from '@corvelane/protocol/model/pages/page-document';
import { applyAwarenessUpdate, Awareness, encodeAwarenessUpdate } from 'y-protocols/awareness';
import * as Y from 'yjs';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { changeAfter, changeBetween, changed } from '@corvelane/protocol/util/text-change';
import { turns } from './connection/reads.ts';
import type { DocChannel } from './doc-channel.ts';

/** What an editor is built over. */
export interface LiveContent {
  readonly doc: Y.Doc;
  readonly text: Y.Text;
  readonly awareness: Awareness;
}

/** A text as it can be offered to the engine again and again: what it has already is not added twice. */
export type WholeSeed = Required<DocSeed>;

/** Who looks after the pages of the window. */
interface Keeper {
  /** What others call the person who types here. */
  person: () => string;
  changed: (document: LiveDocument) => void;
  /** The engine said what the file says now. */
  written: (document: LiveDocument) => void;
  /** The engine has the page under another name. */
  moved: (from: string, to: string) => void;
  gone: (document: LiveDocument, deleted: boolean) => void;
}

/** Marks what came from the engine, which is never sent back. */
const ENGINE = 'engine';
/** Whoever typed no longer ago than this goes on before they have seen that something changed. */
const HANDS_MS = 2000;
/** Of the carets of those who have the page open elsewhere. */
const CARET_COLORS = ['#2563eb', '#c2410c', '#15803d', '#a21caf', '#b45309', '#0e7490'];

/** The text of one page, shared by all editors of the window that show it. It can be typed in whether or not the engine is there. */
export class LiveDocument {
  readonly #channel: DocChannel;
  readonly #keeper: Keeper;
  readonly #open = turns();
  readonly #content = signal<LiveContent | null>(null);
  readonly #onDisk = signal('');
  readonly #conflict = signal<ReopenConflictDetail | null>(null);
  readonly #place = signal<PagePlace>('here');
  readonly #problem = signal<unknown>(null);
  readonly #wentMeanwhile = signal(false);
  readonly #replacements = new Emitter<LiveContent>('An editor could not go on with its page');
  #docId: string | null = null;
  /** What the engine keeps in step, though it may not be shown yet. */
  #fresh: LiveContent | null = null;
  /** The engine has not answered yet. */
  #isAsked = false;
  /** The text here when the engine was asked for the page. */
  #asked: string | null = null;
  /** The engine was away, and has not said yet where the page stands. */
  #returns = false;
  #typedAt = -Infinity;
  /** What the engine said while it could not be shown. */
  #held: (() => void)[] | null = null;
  path: string;

  /** Names the text among those that the device keeps. */
  readonly id: string;
  /** Null until the text has arrived; replaced when the engine came back. */
  readonly content = this.#content.asReadonly();
  /** Editors follow in the same turn: a key pressed before the next drawing would go into a text that nobody keeps. */
  readonly onReplaced = this.#replacements.on;
  /** What the file said when the text here was last compared with it. */
  readonly onDisk = this.#onDisk.asReadonly();
  /** The page changed while the engine was down: the text here is the person's, and is not saved. */
  readonly conflict = this.#conflict.asReadonly();
  /** Whether the text reaches its file, and if not, why. */
  readonly place = this.#place.asReadonly();
  /** The page went while the engine was down. */
  readonly wentMeanwhile = this.#wentMeanwhile.asReadonly();
  /** Why the page could not be opened. */
  readonly problem = this.#problem.asReadonly();

  constructor(path: string, id: string, channel: DocChannel, keeper: Keeper) {
    this.path = path;
    this.id = id;
    this.#channel = channel;
    this.#keeper = keeper;
  }

  /** Null as long as there is no text. */
  seed(): WholeSeed | null {
    return this.seedLater()();
  }

  /** For who closes the page and may need its text afterwards: a long one takes its time to be put together. */
  seedLater(): () => WholeSeed | null {
    const [content, base] = [this.#content(), this.#onDisk()];
    return () => content && { text: content.text.toString(), base, document: Y.encodeStateAsUpdate(content.doc) };
  }

  isSaved(): boolean {
    return (this.#content()?.text.toString() ?? '') === this.#onDisk();
  }

  isBeingWritten(): boolean {
    return performance.now() - this.#typedAt < HANDS_MS;
  }

  /** Opens the page, or opens it again with what the engine could not be told. */
  async open(seed?: DocSeed): Promise<void> {
    const isNewest = this.#open();
    const fresh = newContent(this.#keeper.person());
    this.#asked = this.#content()?.text.toString() ?? null;
    this.#isAsked = true;
    try {
      const take = (message: DocMessage): void => this.#take(message, fresh);
      const { docId } = await this.#channel.docOpen(this.path, take, seed);
      if (!isNewest()) {
        await this.#channel.docClose(docId);
        return;
      }
      this.#docId = docId;
      this.#fresh = fresh;
      this.#problem.set(null);
      this.#join(docId, fresh);
    } catch (error) {
      if (!isNewest()) return;
      if (seed && isReopenConflict(error)) {
        this.#problem.set(null);
        this.#conflict.set({ onDisk: reopenConflictDetail(error)?.onDisk ?? null });
      } else this.#problem.set(error);
      if (seed && !this.#content()) this.#showUnsaved(seed);
    } finally {
      if (isNewest()) this.#isAsked = false;
    }
  }

  openAgain(): Promise<void> {
    return this.open(this.seed() ?? undefined);
  }

  /** The text here replaces the file that has become another one, or makes one that is gone again. */
  async keepMine(): Promise<void> {
    const conflict = this.#conflict();
    const seed = this.seed();
    if (conflict && seed) {
      const { text, document } = seed;
      await this.open({ text, document, ...(conflict.onDisk !== null && { base: conflict.onDisk }) });
    } else if (this.#docId) {
      this.#send(this.#docId, 'put-back', new Uint8Array());
    }
  }

  /** Settles a conflict for the file. */
  loadFromDisk(): Promise<void> {
    const opened = this.open();
    this.#asked = null;
    return opened;
  }

  /**
   * Keeps what others change from the text for a while: in the line of a word that an input method has not finished, it
   * would leave half of the word behind.
   */
  hold(on: boolean): void {
    if (on) this.#held ??= [];
    else this.#takeHeld();
  }

  #takeHeld(): void {
    const held = this.#held ?? [];
    this.#held = null;
    for (const take of held) take();
  }

  /** The engine is gone, and its handles with it. The text stays here, and can be typed in. */
  disconnect(): void {
    this.#takeHeld();
    this.#docId = null;
    this.#returns = true;
    this.#place.set('here');
  }

  /** Answers once the text is in its file, or in the trash, whose entry it then names. */
  async close(): Promise<{ trashed?: string | undefined }> {
    this.#open();
    const docId = this.#docId;
    this.#docId = null;
    destroy(this.#content());
    this.#content.set(null);
    return docId ? this.#channel.docClose(docId) : {};
  }

  /** Whether the engine has the page open for this window, or was asked for it. */
  get isOpen(): boolean {
    return this.#docId !== null || this.#isAsked;
  }

  /** Whether what is typed reaches the engine. */
  get connected(): boolean {
    return this.#docId !== null && this.#content() === this.#fresh;
  }

  /** What the person typed, until the engine takes it. */
  #showUnsaved({ text, base, document }: DocSeed): void {
    const content = newContent(this.#keeper.person());
    if (document) Y.applyUpdate(content.doc, document);
    else content.text.insert(0, text);
    this.#onDisk.set(base ?? '');
    this.#set(content);
  }

  #set(content: LiveContent): void {
    this.#content.set(content);
    content.text.observe((_, { origin }) => {
      if (origin !== ENGINE) this.#typedAt = performance.now();
      this.#keeper.changed(this);
    });
  }

  #take(message: DocMessage, fresh: LiveContent): void {
    const { docId, kind, payload } = message;
    if (docId !== this.#docId) return;
    if (this.#held) {
      this.#held.push(() => this.#take(message, fresh));
      return;
    }
    if (kind === 'on-disk' || kind === 'on-disk-change') {
      const isWhole = kind === 'on-disk';
      this.#onDisk.set(isWhole ? decodeDocText(payload) : changed(this.#onDisk(), decodeDocChange(payload)));
      this.#keeper.written(this);
    } else if (kind === 'place') this.#takePlace(decodeDocPlace(payload));
    else if (kind === 'awareness') applyAwarenessUpdate(fresh.awareness, payload, ENGINE);
    else if (kind === 'update' || kind === 'sync-step-2') Y.applyUpdate(fresh.doc, payload, ENGINE);
    if (kind === 'sync-step-2') this.#show(docId, fresh);
  }

  #takePlace({ place, path, deleted }: DocPlace): void {
    if (path !== this.path) this.#keeper.moved(this.path, path);
    const wasGone = this.#place() === 'gone';
    this.#place.set(place);
    if (place === 'gone' && !wasGone) {
      this.#wentMeanwhile.set(this.#returns);
      this.#keeper.gone(this, deleted === true);
    }
    this.#returns = false;
  }

  /** Only a complete text is shown: what is typed into half of one would land in the wrong place. */
  #show(docId: string, fresh: LiveContent): void {
    const before = this.#content();
    if (before === fresh) return;
    // Only from here on: for whoever listens, the whole text that has just come would be put together again.
    fresh.doc.on('update', (update: Uint8Array, origin: unknown) => {
      if (origin !== ENGINE) this.#send(docId, 'update', update);
    });
    if (before && this.#asked !== null) carryTyping(this.#asked, before, fresh);
    this.#asked = null;
    this.#conflict.set(null);
    this.#set(fresh);
    if (before) this.#replacements.emit(fresh);
    destroy(before);
  }

  #send(docId: string, kind: DocMessageKind, payload: Uint8Array): void {
    if (docId === this.#docId) this.#channel.sendDocMessage({ channel: 'doc', docId, kind, payload });
  }

  #join(docId: string, { doc, awareness }: LiveContent): void {
    awareness.on('update', ({ added, updated, removed }: Record<string, number[]>, origin: unknown) => {
      const clients = [...added!, ...updated!, ...removed!];
      if (origin !== ENGINE) this.#send(docId, 'awareness', encodeAwarenessUpdate(awareness, clients));
    });
    this.#send(docId, 'sync-step-1', Y.encodeStateVector(doc));
  }
}

/**
 * What was typed between asking the engine and its answer belongs into the new text too, which others may have changed. The
 * items themselves go there where both texts grew from one: the device may keep them as well, and offer them again.
 */
function carryTyping(asked: string, typedIn: LiveContent, fresh: LiveContent): void {
  const typed = changeBetween(asked, typedIn.text.toString());
  if (!typed) return;
  if (asked === '' || areRelated(typedIn.doc, fresh.doc)) {
    Y.applyUpdate(fresh.doc, Y.encodeStateAsUpdate(typedIn.doc, Y.encodeStateVector(fresh.doc)));
    return;
  }
  const { from, to, insert } = changeAfter(typed, changeBetween(asked, fresh.text.toString()));
  fresh.doc.transact(() => {
    fresh.text.delete(from, to - from);
    fresh.text.insert(from, insert);
  });
}

function areRelated(one: Y.Doc, other: Y.Doc): boolean {
  const [clients, others] = [one, other].map((doc) => Y.decodeStateVector(Y.encodeStateVector(doc)));
  return [...clients!.keys()].some((client) => others!.has(client));
}

function newContent(name: string): LiveContent {
  const doc = new Y.Doc();
  const awareness = new Awareness(doc);
  const color = CARET_COLORS[doc.clientID % CARET_COLORS.length]!;
  awareness.setLocalStateField('user', { name, color, colorLight: `${color}44` });
  return { doc, awareness, text: doc.getText(PAGE_TEXT_KEY) };
}

function destroy(content: LiveContent | null): void {
  content?.awareness.destroy();
  content?.doc.destroy();
}
