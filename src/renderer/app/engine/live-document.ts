import { signal } from '@angular/core';
import {
  decodeDocPlace,
  decodeDocText,
  type DocMessage,
  type DocMessageKind,
  type DocSeed,
  isReopenConflict,
  reopenConflictDetail,
  type ReopenConflictDetail,
} from '@corvelane/protocol/ipc/doc-channel';
import { PAGE_TEXT_KEY } from '@corvelane/protocol/model/pages/page-document';
import { applyAwarenessUpdate, Awareness, encodeAwarenessUpdate } from 'y-protocols/awareness';
import * as Y from 'yjs';
import { listeners } from './connection/listeners.ts';
import { turns } from './connection/reads.ts';
import type { DocChannel } from './doc-channel.ts';
import { changeAfter, changeBetween } from './text-change.ts';

/** What an editor is built over. */
export interface LiveContent {
  readonly doc: Y.Doc;
  readonly text: Y.Text;
  readonly awareness: Awareness;
}

/** Marks what came from the engine, which is never sent back. */
const ENGINE = 'engine';
const ME = { name: 'me', color: '#7aa2ff', colorLight: '#7aa2ff44' };

/** The text of one page, shared by all editors of the window that show it. */
export class LiveDocument {
  readonly #channel: DocChannel;
  readonly #settled: () => void;
  readonly #open = turns();
  readonly #content = signal<LiveContent | null>(null);
  readonly #onDisk = signal('');
  readonly #conflict = signal<ReopenConflictDetail | null>(null);
  readonly #problem = signal<unknown>(null);
  readonly #replacements = listeners<[LiveContent]>('An editor could not go on with its page');
  #docId: string | null = null;
  /** What the engine keeps in step, though it may not be shown yet. */
  #fresh: LiveContent | null = null;
  /** The text here when the engine was asked for the page. */
  #asked: string | null = null;
  #isGone = false;
  path: string;

  /** Null until the text has arrived; replaced when the engine came back. */
  readonly content = this.#content.asReadonly();
  /** Editors follow in the same turn: a key pressed before the next drawing would go into a text that nobody keeps. */
  readonly onReplaced = this.#replacements.add;
  readonly onDisk = this.#onDisk.asReadonly();
  /** The page changed or went away while the engine was down: the text here is the person's, and is not saved. */
  readonly conflict = this.#conflict.asReadonly();
  /** Why the page could not be opened. */
  readonly problem = this.#problem.asReadonly();

  /** `settled` hears that a text kept from an outage is in the engine's hands, or was given up by the person. */
  constructor(path: string, channel: DocChannel, settled: () => void) {
    this.path = path;
    this.#channel = channel;
    this.#settled = settled;
  }

  /** The person's text, where it differs from the file, and the file's text that it was last compared with. */
  unsaved(): DocSeed | null {
    const content = this.#content();
    const text = content?.text.toString() ?? '';
    const base = this.#onDisk();
    return text === base || !content ? null : { text, base, document: Y.encodeStateAsUpdate(content.doc) };
  }

  /** Opens the page, or opens it again with what the engine could not be told. */
  async open(seed?: DocSeed | null): Promise<void> {
    const isNewest = this.#open();
    const fresh = newContent();
    this.#asked = this.#content()?.text.toString() ?? null;
    try {
      const take = (message: DocMessage): void => this.#take(message, fresh);
      const { docId, seeded } = await this.#channel.docOpen(this.path, take, seed ?? undefined);
      if (seeded) this.#settled();
      if (!isNewest()) return await this.#channel.docClose(docId);
      this.#docId = docId;
      this.#fresh = fresh;
      this.#problem.set(null);
      this.#sendChanges(docId, fresh);
    } catch (error) {
      if (!isNewest()) return;
      if (seed && isReopenConflict(error)) return this.#refused(seed, reopenConflictDetail(error)?.onDisk ?? null);
      this.#problem.set(error);
      if (seed && !this.#content()) this.#showUnsaved(seed.text, seed.base);
    }
  }

  /** Settles a conflict for the text here, which replaces the file or brings it back. */
  async keepMine(): Promise<void> {
    if (this.#isGone && this.#docId) {
      this.#conflict.set(null);
      this.#channel.sendDocMessage({
        channel: 'doc',
        docId: this.#docId,
        kind: 'put-back',
        payload: new Uint8Array(),
      });
      return;
    }
    return this.open({ text: this.#content()?.text.toString() ?? '' });
  }

  /** Settles a conflict for the file. */
  loadFromDisk(): Promise<void> {
    this.#settled();
    const opened = this.open();
    this.#asked = null;
    return opened;
  }

  /** The engine is gone, and its handles with it. The text stays here, and can be typed in. */
  disconnect(): void {
    this.#docId = null;
  }

  /** Answers once the engine has written the page. */
  async close(): Promise<void> {
    this.#open();
    const docId = this.#docId;
    this.#docId = null;
    destroy(this.#content());
    this.#content.set(null);
    if (docId) await this.#channel.docClose(docId);
  }

  /** Whether what is typed reaches the engine. */
  get connected(): boolean {
    return this.#docId !== null && this.#content() === this.#fresh;
  }

  #refused(seed: DocSeed, onDisk: string | null): void {
    this.#showUnsaved(seed.text, onDisk);
    this.#conflict.set({ onDisk });
  }

  /** What the person typed, until the engine takes it. */
  #showUnsaved(text: string, onDisk: string | null = null): void {
    this.#fileSays(onDisk ?? '');
    if (this.#content()) return;
    const content = newContent();
    content.text.insert(0, text);
    this.#content.set(content);
  }

  #fileSays(text: string): void {
    this.#onDisk.set(text);
  }

  #take({ docId, kind, payload }: DocMessage, fresh: LiveContent): void {
    if (docId !== this.#docId) return;
    if (kind === 'on-disk') this.#fileSays(decodeDocText(payload));
    else if (kind === 'place') this.#placed(decodeDocPlace(payload).place === 'gone');
    else if (kind === 'awareness') applyAwarenessUpdate(fresh.awareness, payload, ENGINE);
    else if (/update|step-2/.test(kind)) Y.applyUpdate(fresh.doc, payload, ENGINE);
    if (kind === 'sync-step-2') this.#show(fresh);
  }

  /** Only a complete text is shown: what is typed into half of one would land in the wrong place. */
  #show(fresh: LiveContent): void {
    const before = this.#content();
    if (before === fresh) return;
    if (before && this.#asked !== null) carryTyping(this.#asked, before.text, fresh);
    this.#asked = null;
    this.#conflict.set(null);
    this.#content.set(fresh);
    if (before) this.#replacements.tell(fresh);
    destroy(before);
  }

  #placed(isGone: boolean): void {
    this.#isGone = isGone;
    if (isGone) this.#conflict.set({ onDisk: null });
  }

  #sendChanges(docId: string, { doc, awareness }: LiveContent): void {
    const send = (kind: DocMessageKind, payload: Uint8Array): void => {
      if (docId === this.#docId) this.#channel.sendDocMessage({ channel: 'doc', docId, kind, payload });
    };
    doc.on('update', (update: Uint8Array, origin: unknown) => {
      if (origin !== ENGINE) send('update', update);
    });
    awareness.on('update', ({ added, updated, removed }: Record<string, number[]>, origin: unknown) => {
      const clients = [...added!, ...updated!, ...removed!];
      if (origin !== ENGINE) send('awareness', encodeAwarenessUpdate(awareness, clients));
    });
    send('sync-step-1', Y.encodeStateVector(doc));
  }
}

/** What was typed between asking the engine and its answer belongs into the new text too, which others may have changed. */
function carryTyping(asked: string, typedIn: Y.Text, fresh: LiveContent): void {
  const typed = changeBetween(asked, typedIn.toString());
  if (!typed) return;
  const { from, to, insert } = changeAfter(typed, changeBetween(asked, fresh.text.toString()));
  fresh.doc.transact(() => {
    fresh.text.delete(from, to - from);
    fresh.text.insert(from, insert);
  });
}

function newContent(): LiveContent {
  const doc = new Y.Doc();
  const awareness = new Awareness(doc);
  awareness.setLocalStateField('user', ME);
  return { doc, awareness, text: doc.getText(PAGE_TEXT_KEY) };
}

function destroy(content: LiveContent | null): void {
  content?.awareness.destroy();
  content?.doc.destroy();
}
