import { openSearchPanel } from '@codemirror/search';
import type { Text } from '@codemirror/state';
import type { LiveContent } from '../../../app/engine/live-document.ts';
import type { EditorSessionService } from '../../../app/sessions/editor-session-service.ts';
import type { SettingsService } from '../../../app/settings/settings-service.ts';
import { createEditor } from '../create-editor.ts';
import type { EditorHandle, EditorOptions } from '../options.ts';
import { AfterTyping, documentMeta } from './document-meta.ts';
import type { EditorPlaces } from './editor-places.ts';
import { pageEditor } from './page-editor.ts';

interface Around {
  readonly islandId: string;
  readonly path: () => string;
  readonly session: EditorSessionService;
  readonly settings: Pick<SettingsService, 'editorFolds'>;
  readonly places: EditorPlaces;
  /** Hears of the text when somebody pauses. */
  readonly onRead: (doc: Text) => void;
}

/** The editor of a pane while it shows one page, and what the rest of the window learns from its text. */
export class OpenEditor {
  readonly handle: EditorHandle;
  readonly #pageEditor;
  readonly #around: Around;
  readonly #keepPlace: (path: string) => void;
  readonly #reading = new AfterTyping(() => this.#read());
  #lastRead: Text | null = null;
  #foldsWait = true;
  #heading: string | null = null;

  constructor(options: EditorOptions, { text, awareness }: LiveContent, around: Around) {
    this.#around = around;
    const { islandId, session, places } = around;
    this.handle = createEditor({
      ...options,
      ytext: text,
      awareness,
      onFoldingEnabled: () => this.#restoreFolds(),
      onSelectionChange: ({ state }) => {
        session.refreshActive(islandId);
        if (state.doc !== this.#lastRead) this.#reading.soon();
      },
    });
    this.#pageEditor = pageEditor(this.handle);
    session.register(islandId, this.#pageEditor, around.path());
    this.#read();
    places.returnTo(this.handle.view, islandId, around.path());
    this.#keepPlace = places.follow(this.handle.view, islandId);
  }

  /** Goes on with the document that the engine brought when it came back. */
  bindTo({ text, awareness }: LiveContent): void {
    if (text.doc) this.handle.bindTo(text, awareness);
  }

  /** At once, or as soon as the page has such a heading. */
  goToHeading(heading: string): void {
    this.#heading = heading;
    this.#reading.now();
  }

  /** Selects the words, or the first of them that occurs. */
  find(query: string): void {
    this.#around.session.revealText(this.#around.islandId, [query, ...query.split(/\s+/)]);
  }

  showSearch(): void {
    openSearchPanel(this.handle.view);
  }

  /** Somebody may come back to the page, which the pane knows by this path. */
  destroy(path: string): void {
    this.#keepPlace(path);
    this.#reading.cancel();
    this.#around.session.unregister(this.#around.islandId, this.#pageEditor);
    this.handle.destroy();
  }

  #read(): void {
    const { doc } = this.handle.view.state;
    const { islandId, session, onRead } = this.#around;
    this.#lastRead = doc;
    const meta = documentMeta(doc);
    session.updateDocumentMeta(islandId, meta);
    const wanted = this.#heading?.toLowerCase();
    const heading = meta.outline.find(({ text }) => text.toLowerCase() === wanted);
    if (heading) {
      this.#heading = null;
      session.goToLine(islandId, heading.line);
    }
    if (this.#foldsWait && meta.words > 0) this.#restoreFolds();
    onRead(doc);
  }

  #restoreFolds(): void {
    this.#foldsWait = false;
    const lines = this.#around.settings.editorFolds(this.#around.path());
    if (lines.length) this.handle.foldHeadingLines(lines);
  }
}
