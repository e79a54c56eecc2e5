import { signal } from '@angular/core';
import { documentBasename, errorCode, STALE_OVERWRITE } from '@corvelane/protocol';
import { type CanvasDocument, serializeCanvas } from '@corvelane/protocol/model/canvas';
import type { Engine } from '../app/engine/engine.ts';
import type { Toasts } from '../app/engine/toasts.ts';
import { errorSentence } from '../app/failure-sentences.ts';
import { type EditorState, withFile } from './canvas-changes.ts';
import { parseCanvasDocument } from './canvas-document.ts';

export const CANVAS_SAVE_DELAY_MS = 700;
export const NOT_A_CANVAS = 'This file is not a valid canvas.';

/** A pane in which the canvas is on screen. */
export interface CanvasPane {
  /** Brings the document up to the very last stroke. Answers what the person is in the middle of. */
  report(): EditorState;
  /** Somebody else changed the document. */
  show(document: CanvasDocument): void;
}

export type CanvasAccess = Pick<Engine, 'readCanvas' | 'writeCanvas' | 'engineExited'>;

/**
 * A canvas of the workspace as this window works on it, in however many panes. It stays until all that was drawn has
 * reached the file, also when its last pane has closed or the engine is away.
 */
export class CanvasFile {
  path: string;
  /** How many want it open. Those that have it on screen are its panes too. */
  holders = 0;
  readonly panes = new Set<CanvasPane>();
  readonly #engine: CanvasAccess;
  readonly #toast: Pick<Toasts, 'error'>;

  readonly #problem = signal<string | null>(null);
  readonly #loaded = signal(false);
  /** Why there is nothing to show. */
  readonly problem = this.#problem.asReadonly();
  readonly loaded = this.#loaded.asReadonly();

  #document!: CanvasDocument;
  /** As last read or written. */
  #onDisk: { text: string; document: CanvasDocument } | null = null;
  #unsaved = false;
  #saveTimer: ReturnType<typeof setTimeout> | undefined;
  #failureTold = false;
  /** Reads and writes take turns: a text read while another is written would pass for somebody else's. */
  #turn: Promise<void> = Promise.resolve();

  constructor(path: string, engine: CanvasAccess, toast: Pick<Toasts, 'error'>) {
    this.path = path;
    this.#engine = engine;
    this.#toast = toast;
  }

  get document(): CanvasDocument {
    return this.#document;
  }
  get unsaved(): boolean {
    return this.#unsaved;
  }

  /** The whiteboard tidied the document while it opened it, which alone is no reason to write the file. */
  adopt(document: CanvasDocument): void {
    if (!this.#unsaved && this.#onDisk) this.#onDisk.document = document;
    this.#document = document;
  }

  /** The person drew in a pane. */
  change(document: CanvasDocument, pane: CanvasPane): void {
    this.#document = document;
    this.#unsaved = true;
    this.#showIn([...this.panes].filter((other) => other !== pane));
    clearTimeout(this.#saveTimer);
    this.#scheduleSave();
  }

  /** Takes in what the file holds by now. */
  refresh(): Promise<void> {
    return this.#inTurn(async () => {
      try {
        await this.#read();
      } catch (error) {
        // What is on screen stays there. A save finds the same trouble, and says so.
        if (!this.#loaded()) this.#problem.set(errorSentence(error));
      }
      if (this.#unsaved && !this.#saveTimer) this.#scheduleSave();
    });
  }

  save(): Promise<void> {
    this.#stopTimer();
    return this.#inTurn(() => this.#write());
  }

  /** Without a turn, because the window is closing and nothing after this moment runs any more. */
  saveAtOnce(): void {
    for (const pane of this.panes) pane.report();
    this.#stopTimer();
    void this.#write();
  }

  /** The file is gone, and what was drawn with it. */
  discard(): void {
    this.#stopTimer();
    this.#unsaved = false;
  }

  #scheduleSave(): void {
    this.#saveTimer = setTimeout(() => void this.save(), CANVAS_SAVE_DELAY_MS);
  }

  #stopTimer(): void {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    return (this.#turn = this.#turn.then(work));
  }

  async #read(): Promise<void> {
    const text = await this.#engine.readCanvas(this.path);
    if (text === this.#onDisk?.text) return;
    const result = parseCanvasDocument(text);
    if (!result.ok) throw new Error(NOT_A_CANVAS);
    const known = this.#onDisk;
    const editing = Array.from(this.panes, (pane) => pane.report()).find((state) => state !== undefined);
    this.#document = known ? withFile(this.#document, known.document, result.doc, editing) : result.doc;
    this.#onDisk = { text, document: result.doc };
    if (known) this.#showIn(this.panes);
    this.#problem.set(null);
    this.#loaded.set(true);
  }

  async #write(): Promise<void> {
    // The engine's return brings another try.
    if (!this.#unsaved || this.#engine.engineExited()) return;
    const document = this.#document;
    const text = serializeCanvas(document);
    try {
      await this.#engine.writeCanvas(this.path, text, this.#onDisk?.text);
      this.#onDisk = { text, document };
      this.#unsaved = this.#document !== document;
      this.#failureTold = false;
    } catch (error) {
      await this.#recover(error);
    }
  }

  async #recover(error: unknown): Promise<void> {
    try {
      if (errorCode(error) !== STALE_OVERWRITE) throw error;
      await this.#read();
      if (!this.#saveTimer) this.#scheduleSave();
    } catch (failure) {
      if (!this.#failureTold && !this.#engine.engineExited()) {
        this.#toast.error(`Could not save “${documentBasename(this.path)}”. ${errorSentence(failure)}`);
      }
      this.#failureTold = true;
    }
  }

  #showIn(panes: Iterable<CanvasPane>): void {
    for (const pane of panes) pane.show(this.#document);
  }
}
