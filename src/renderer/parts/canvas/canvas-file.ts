import { signal } from '@angular/core';
import { documentBasename, isRefusal, STALE_OVERWRITE } from '@corvelane/protocol';
import { type CanvasDocument, emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import type { Engine } from '../../app/engine/engine.ts';
import type { Toasts } from '../../app/engine/toasts.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { type EditorState, withFile } from './canvas-changes.ts';
import { difference, holdsAll } from './canvas-difference.ts';
import { parseCanvasDocument } from './canvas-document.ts';

const CANVAS_SAVE_DELAY_MS = 700;
export const NOT_A_CANVAS = 'This file is not a valid canvas.';

/** A pane in which the canvas is on screen. */
export interface CanvasPane {
  /** Brings the document up to the very last stroke. Answers what the person is in the middle of. */
  report(): EditorState;
  /** Somebody else changed the document. */
  show(document: CanvasDocument, before: CanvasDocument): void;
}

export type CanvasAccess = Pick<Engine, 'readCanvas' | 'writeCanvas' | 'ready'>;

interface Around {
  engine: CanvasAccess;
  toast: Pick<Toasts, 'error'>;
  /** Hears that `stranded` is another one now. */
  onStranded: () => void;
}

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
  readonly #onStranded: () => void;

  readonly #problem = signal<string | null>(null);
  readonly #loaded = signal(false);
  /** Why there is nothing to show. */
  readonly problem = this.#problem.asReadonly();
  readonly loaded = this.#loaded.asReadonly();

  #document!: CanvasDocument;
  /** As last read or written. */
  #onDisk: { text: string; document: CanvasDocument } | null = null;
  #unsaved = false;
  #stranded: string | null = null;
  #saveTimer: ReturnType<typeof setTimeout> | undefined;
  #failureTold = false;
  /** Reads and writes take turns: a text read while another is written would pass for somebody else's. */
  #turn: Promise<void> = Promise.resolve();

  /** `stranded` is what an earlier window left of this canvas. */
  constructor(path: string, { engine, toast, onStranded }: Around, stranded?: string) {
    this.path = path;
    this.#engine = engine;
    this.#toast = toast;
    this.#onStranded = onStranded;
    const left = stranded === undefined ? undefined : parseCanvasDocument(stranded);
    if (!left?.ok) return;
    // As if it had been drawn on an empty sheet: it is merged into the file, or becomes the file where none is left.
    this.#document = left.doc;
    this.#onDisk = { text: '', document: emptyCanvas() };
    this.#unsaved = true;
    this.#stranded = stranded!;
  }

  get document(): CanvasDocument {
    return this.#document;
  }
  get unsaved(): boolean {
    return this.#unsaved;
  }
  /** The last try to save what was drawn has failed. */
  get isRefused(): boolean {
    return this.#unsaved && this.#failureTold;
  }
  /** What was drawn and may never reach the file from this window, as the text of a canvas. */
  get stranded(): string | null {
    return this.#stranded;
  }

  /** The whiteboard tidied the document while it opened it, which alone is no reason to write the file. */
  adopt(document: CanvasDocument): void {
    if (!this.#unsaved && this.#onDisk) this.#onDisk.document = document;
    this.#document = document;
  }

  /** The person drew in a pane. */
  change(document: CanvasDocument, pane: CanvasPane): void {
    const before = this.#document;
    this.#document = document;
    this.#unsaved = true;
    for (const other of this.panes) if (other !== pane) other.show(document, before);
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
    // Nobody will be there to hear a refusal.
    this.#noteStranded();
    void this.#write();
  }

  /** The file is gone, and what was drawn with it. */
  discard(): void {
    this.#stopTimer();
    this.#unsaved = false;
    this.#noteStranded();
  }

  #noteStranded(): void {
    const drawn = this.#unsaved ? JSON.stringify(difference(this.#document, this.#onDisk!.document)) : null;
    if (drawn === this.#stranded) return;
    this.#stranded = drawn;
    this.#onStranded();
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
    if (this.#loaded() && text === this.#onDisk?.text) return;
    const result = parseCanvasDocument(text);
    if (!result.ok) throw new Error(NOT_A_CANVAS);
    const known = this.#onDisk;
    const editing = Array.from(this.panes, (pane) => pane.report()).find((state) => state !== undefined);
    const before = this.#document;
    this.#document = known ? withFile(before, known.document, result.doc, editing) : result.doc;
    this.#unsaved &&= !holdsAll(result.doc, this.#document);
    // What merging has tidied must not pass for the person's change, which would win over the file's next one.
    this.#onDisk = { text, document: this.#unsaved ? result.doc : this.#document };
    if (this.#stranded !== null) this.#noteStranded();
    if (known) for (const pane of this.panes) pane.show(this.#document, before);
    this.#problem.set(null);
    this.#loaded.set(true);
  }

  async #write(): Promise<void> {
    if (!this.#unsaved) return;
    // The engine's return brings another try.
    if (!this.#engine.ready()) return this.#noteStranded();
    const document = this.#document;
    const text = serializeCanvas(document);
    try {
      await this.#engine.writeCanvas(this.path, text, this.#onDisk?.text);
      this.#onDisk = { text, document };
      this.#unsaved = this.#document !== document;
      this.#failureTold = false;
      if (this.#stranded !== null) this.#noteStranded();
    } catch (error) {
      await this.#recover(error);
    }
  }

  async #recover(error: unknown): Promise<void> {
    try {
      if (!isRefusal(error, STALE_OVERWRITE)) throw error;
      await this.#read();
      if (!this.#saveTimer) this.#scheduleSave();
    } catch (failure) {
      this.#noteStranded();
      if (this.#failureTold || !this.#engine.ready()) return;
      this.#toast.error(`Could not save “${documentBasename(this.path)}”. ${errorSentence(failure)}`);
      this.#failureTold = true;
    }
  }
}
