import { computed, inject, Service, signal } from '@angular/core';
import { sameValue } from '@corvelane/protocol';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { EarlyText } from './early-text.ts';
import type { OutlineHeading } from './outline.ts';
import type { PageEditor } from './page-editor.ts';

export type EditorMode = 'write' | 'source' | 'read';

interface EditorSession {
  readonly mode: EditorMode;
  /** The mode that leaving read mode returns to. */
  readonly editingMode: Exclude<EditorMode, 'read'>;
  readonly outline: readonly OutlineHeading[];
  readonly words: number;
  readonly chars: number;
  /** The formats at the cursor. */
  readonly active: ReadonlySet<string>;
  /** Whatever the mode: nothing that the person writes would be taken. */
  readonly outageReadOnly: boolean;
}

const NO_PAGE = { outline: [], words: 0, chars: 0, active: new Set<string>() } satisfies Partial<EditorSession>;
const NEW_SESSION: EditorSession = { mode: 'write', editingMode: 'write', ...NO_PAGE, outageReadOnly: false };

/** Knows each pane's page editor, so that toolbars, menus and panels work on it without holding it. */
@Service()
export class EditorSessionService {
  readonly #sessions = signal<ReadonlyMap<string, EditorSession>>(new Map());
  readonly #editors = new Map<string, PageEditor>();
  readonly #refreshing = new Set<string>();
  readonly #focus = inject(FocusKeeper);
  /** The page in which the person was writing has gone, and its place is not taken yet. */
  #writerWaits = false;
  readonly #early = new EarlyText();
  readonly #activeIslandId = signal<string | null>(null);
  #imageRequestedBy = signal<string | null>(null);

  readonly activeIslandId = this.#activeIslandId.asReadonly();
  readonly #current = computed(() => this.#sessionOf(this.#activeIslandId()));
  readonly mode = computed(() => this.#current().mode);
  readonly outline = computed(() => this.#current().outline);
  readonly active = computed(() => this.#current().active);
  readonly wordCount = computed(() => this.#current().words);
  readonly charCount = computed(() => this.#current().chars);

  /** A picture is wanted in a pane. Whoever can open its file chooser takes the request, once. */
  readonly imageRequest = {
    raise: (islandId: string): void => this.#imageRequestedBy.set(islandId),
    takeFor: (islandId: string): boolean => {
      if (this.#imageRequestedBy() !== islandId) return false;
      this.#imageRequestedBy.set(null);
      return true;
    },
  };

  /** Whoever was writing goes on in the page that opens in its place, or beside it. */
  register(islandId: string, editor: PageEditor, path: string): void {
    const isAwaited = this.#early.isFor(path);
    const isAnotherAwaited = !isAwaited && this.#early.hasFocus();
    const isNext = !isAnotherAwaited && this.takesWriter();
    const writing =
      isNext ||
      (isAwaited && this.#early.hasFocus()) ||
      [...this.#editors.keys()].some((other) => this.hasFocus(other));
    this.#editors.set(islandId, editor);
    this.#update(islandId, {});
    this.#applyMode(islandId);
    this.#activeIslandId.update((active) => active ?? islandId);
    this.refreshActive(islandId);
    if (writing && this.#activeIslandId() === islandId) editor.focus();
    const early = isAwaited && this.#early.take();
    if (early) editor.typeText(early);
  }

  /** A late farewell changes nothing: the pane may have its next editor already. */
  unregister(islandId: string, editor: PageEditor): void {
    if (this.#editors.get(islandId) !== editor) return;
    const writing = editor.hasFocus();
    this.#editors.delete(islandId);
    const next = this.#editors.get(this.#activeIslandId() ?? '');
    this.#writerWaits ||= writing && !next;
    if (writing) next?.focus();
    this.#update(islandId, NO_PAGE);
  }

  /** The page or canvas that opens next is one that the person has just made, to go on in it. */
  expectWriter(): void {
    this.#writerWaits = true;
  }

  /** Asked by what has opened: whether the person goes on there. */
  takesWriter(): boolean {
    const takes = this.#writerWaits && this.#focus.isFree();
    this.#writerWaits = false;
    return takes;
  }

  /** From now until the new page opens, what the person types is kept for it. */
  listenForPage(path: string): void {
    this.#early.listen(path);
  }

  /** No page opens. */
  stopListening(): void {
    this.#early.take();
  }

  hasFocus(islandId: string): boolean {
    return this.#editors.get(islandId)?.hasFocus() ?? false;
  }

  setActiveIsland(islandId: string | null): void {
    this.#activeIslandId.set(islandId);
    if (islandId !== null) this.refreshActive(islandId);
  }

  updateDocumentMeta(islandId: string, meta: Partial<EditorSession>): void {
    this.#update(islandId, meta);
  }

  modeFor(islandId: string): EditorMode {
    return this.#sessionOf(islandId).mode;
  }

  activeFor(islandId: string): ReadonlySet<string> {
    return this.#sessionOf(islandId).active;
  }

  outlineFor(islandId: string): readonly OutlineHeading[] {
    return this.#sessionOf(islandId).outline;
  }

  readOnlyFor(islandId: string): boolean {
    const { mode, outageReadOnly } = this.#sessionOf(islandId);
    return mode === 'read' || outageReadOnly;
  }

  setOutageReadOnly(islandId: string, outageReadOnly: boolean): void {
    this.#update(islandId, { outageReadOnly });
    this.#applyMode(islandId);
  }

  setMode(islandId: string, mode: EditorMode): void {
    this.#update(islandId, mode === 'read' ? { mode } : { mode, editingMode: mode });
    this.#applyMode(islandId);
  }

  toggleRead(islandId: string): void {
    const { mode, editingMode } = this.#sessionOf(islandId);
    this.setMode(islandId, mode === 'read' ? editingMode : 'read');
  }

  run(islandId: string, key: string): void {
    if (key !== 'image') this.exec(islandId, key);
    else if (!this.readOnlyFor(islandId)) this.imageRequest.raise(islandId);
  }

  exec(islandId: string, key: string): void {
    this.#editable(islandId)?.exec(key);
    this.refreshActive(islandId);
  }

  setHighlight(islandId: string, color: string | null): void {
    this.#editable(islandId)?.setHighlight(color);
  }

  removeHighlight(islandId: string): void {
    this.#editable(islandId)?.removeHighlight();
  }

  insertImageFile(islandId: string, file: File): void {
    const editor = this.#editable(islandId);
    editor?.insertFiles([file]);
    editor?.focus();
  }

  goToLine(islandId: string, line: number): void {
    this.#editors.get(islandId)?.goToLine(line);
  }

  revealText(islandId: string, texts: readonly string[]): boolean {
    return this.#editors.get(islandId)?.revealText(texts) ?? false;
  }

  /** Looks at the cursor once a frame at most, however often it moves. */
  refreshActive(islandId: string): void {
    if (this.#refreshing.has(islandId)) return;
    this.#refreshing.add(islandId);
    requestAnimationFrame(() => {
      this.#refreshing.delete(islandId);
      const active = this.#editors.get(islandId)?.activeFormats() ?? NO_PAGE.active;
      if (!sameValue([...active].toSorted(), [...this.activeFor(islandId)].toSorted()))
        this.#update(islandId, { active });
    });
  }

  #sessionOf(islandId: string | null): EditorSession {
    return (islandId !== null && this.#sessions().get(islandId)) || NEW_SESSION;
  }

  #editable(islandId: string): PageEditor | undefined {
    return this.readOnlyFor(islandId) ? undefined : this.#editors.get(islandId);
  }

  #update(islandId: string, changes: Partial<EditorSession>): void {
    this.#sessions.update((sessions) => new Map(sessions).set(islandId, { ...this.#sessionOf(islandId), ...changes }));
  }

  #applyMode(islandId: string): void {
    const editor = this.#editors.get(islandId);
    editor?.setSourceMode(this.modeFor(islandId) === 'source');
    editor?.setReadOnly(this.readOnlyFor(islandId));
  }
}
