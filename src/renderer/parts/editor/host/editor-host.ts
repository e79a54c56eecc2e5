/*
 * Shows one page in a pane by way of signals and effects. A new path closes what was open and asks
 * the engine for a live document; once that has content, an editor is built over it and kept until
 * the page closes. Preferences, plugin extensions, searches and headings reach the editor through
 * effects or, where they came before it, when it is built. Whatever opening takes, the document,
 * the plugin host and the listener for replaced content, closing gives back.
 */
import {
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { EngineService } from '../../../app/engine/engine-service.ts';
import type { LiveContent, LiveDocument } from '../../../app/engine/live-document.ts';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { FirstPage } from '../../../app/start/first-page.ts';
import { EditorSessionService } from '../../../app/sessions/editor-session-service.ts';
import { SettingsService } from '../../../app/settings/settings-service.ts';
import { Button } from '../../../ui/controls/button.ts';
import { isPersonalPath } from '../../../ui/format/files.ts';
import { EditorPluginHost } from '../../plugins/typing/editor-plugin-host.ts';
import { followComposing } from './composing.ts';
import { EditorPlaces } from './editor-places.ts';
import { OpenEditor } from './open-editor.ts';
import { PageFrontmatter } from './page-frontmatter.ts';
import { pageTrouble } from './page-trouble.ts';
import { injectPageOptions, injectPluginExtensions, injectPreferences } from './page-options.ts';

/** One pane's page, as an editor over the live document that all panes with the page share. */
@Component({
  selector: 'cvl-editor-host',
  imports: [Button],
  host: { class: 'cvl-editor-host', 'data-go-on': '' },
  template: `
    @if (trouble(); as trouble) {
      <div class="cvl-editor-notice" role="alert">
        <span>{{ trouble.sentence }}</span>
        @for (remedy of trouble.remedies; track remedy.label) {
          <button cvlButton size="sm" [variant]="$first ? 'outline' : 'ghost'" (click)="document()?.[remedy.does]()">
            {{ remedy.label }}
          </button>
        }
      </div>
    }
    @if (mayOnlyRead()) {
      <p class="cvl-editor-notice" data-quiet>You can only read this workspace.</p>
    }
    <div class="cvl-editor-mount" #mount></div>
  `,
})
export class EditorHostComponent {
  readonly islandId = input.required<string>();
  readonly path = input.required<string>();
  readonly scrollPastEnd = input(true);

  readonly #engine = inject(EngineService);
  readonly #session = inject(EditorSessionService);
  readonly #settings = inject(SettingsService);
  readonly #ui = inject(UiStateService);
  readonly #places = inject(EditorPlaces);
  readonly #pluginHost = inject(EditorPluginHost);
  readonly #firstPage = inject(FirstPage);
  private readonly mount = viewChild.required<ElementRef<HTMLElement>>('mount');

  protected readonly document = signal<LiveDocument | null>(null);
  protected readonly trouble = computed(() => {
    const document = this.document();
    // Null while no document is open, so the notice is shown only for a page that the pane holds.
    return document && pageTrouble(document, this.#engine.engineExited(), this.#engine.isNowhere(document));
  });

  /**
   * Personal pages stay writable even where the workspace may only be read.
   */
  protected readonly mayOnlyRead = computed(() => this.#engine.mayOnlyRead() && !isPersonalPath(this.path()));

  readonly #editor = signal<OpenEditor | null>(null);
  readonly #frontmatter = new PageFrontmatter(() => this.#engine.frontmatterOf(this.path()));
  readonly #options = injectPageOptions(this.path, (path, heading) => this.#open(path, heading));
  readonly #preferences = injectPreferences();
  readonly #pluginExtensions = injectPluginExtensions(this.path, this.#frontmatter.value);
  /** Where a link leads on the page that it opens. */
  #heading: { readonly path: string; readonly text: string } | null = null;
  #stopFollowing = (): void => {};

  constructor() {
    effect(() => {
      // Only the path is tracked. The document is read untracked, or setting it in #show would run
      // this effect again.
      const path = this.path();
      // A page that was renamed or moved keeps its document, which has followed already.
      if (untracked(this.document)?.path !== path) untracked(() => this.#show(path));
    });
    effect(() => {
      const content = this.document()?.content();
      // Content may come later than its document. An editor that exists is left alone here, since
      // replaced content reaches it through bindTo.
      if (content && !untracked(this.#editor)) untracked(() => this.#edit(content));
    });
    effect(() => {
      const mayOnlyRead = this.mayOnlyRead();
      untracked(() => this.#session.setOutageReadOnly(this.islandId(), mayOnlyRead));
    });
    // Reads the editor too, so a new one gets the current preferences as soon as it is set.
    effect(() => this.#editor()?.handle.setPreferences(this.#preferences()));
    effect(() => this.#editor()?.handle.setPluginExtensions(this.#pluginExtensions()));
    effect(() => {
      if (this.#session.activeIslandId() === this.islandId()) this.#pluginHost.setCurrentPage(this.path());
    });
    effect(() => {
      const editor = this.#editor();
      const wanted = this.#ui.pendingFind();
      // The request stays pending while there is no editor or while it names another page; setting
      // the editor or changing the path runs this again.
      if (!editor || wanted?.path !== this.path()) return;
      editor.find(wanted.query);
      // Cleared once it is carried out, or the next editor on this page would search again.
      this.#ui.pendingFind.set(null);
    });
    effect(() => {
      // Only the active pane takes the request, so that one request does not open the search in
      // several panes.
      if (this.#session.activeIslandId() !== this.islandId() || !this.#ui.findRequest.raised()) return;
      this.#ui.findRequest.take();
      untracked(this.#editor)?.showSearch();
    });
    inject(DestroyRef).onDestroy(() => this.#close());
  }

  #open(path: string, heading?: string): void {
    this.#heading = heading === undefined ? null : { path, text: heading };
    // Opening the path that is already shown would build no new editor, and it is in #edit that a
    // heading is otherwise looked up.
    if (path === this.path() && heading !== undefined) this.#goToHeading();
    else void this.#ui.open(path);
  }

  #goToHeading(): void {
    const editor = this.#editor();
    // A heading meant for another page is kept until that page has its editor here.
    if (!editor || this.#heading?.path !== this.path()) return;
    editor.goToHeading(this.#heading.text);
    this.#heading = null;
  }

  #show(path: string): void {
    // Comes first, because closing reads the old document and editor, which the lines below
    // replace.
    this.#close();
    const document = this.#engine.openDocument(path);
    // The editor is looked up at each call: content may be replaced before there is one, and then
    // nothing needs to be bound.
    this.#stopFollowing = document.onReplaced((content) => this.#editor()?.bindTo(content));
    this.document.set(document);
  }

  #edit(content: LiveContent): void {
    const editor = new OpenEditor(
      {
        ...this.#options,
        parent: this.mount().nativeElement,
        placeholder: 'Start writing…',
        scrollPastEnd: this.scrollPastEnd(),
        preferences: this.#preferences(),
        pluginExtensions: this.#pluginExtensions(),
      },
      content,
      {
        islandId: this.islandId(),
        path: this.path,
        session: this.#session,
        settings: this.#settings,
        places: this.#places,
        onRead: (doc) => this.#frontmatter.follow(doc),
      },
    );
    // Holds the document while an input method composes a word, and lets go when the editor has
    // the whole word.
    followComposing(editor.handle.view, (composing) => this.document()?.hold(composing));
    Object.assign(globalThis, { __cvlView: editor.handle.view }); // for whoever looks into a problem
    // Paired with the release in #close, which runs only if there was an editor, so the host's
    // count of open editors stays right.
    this.#pluginHost.activate();
    this.#editor.set(editor);
    // A link that opened this page may have left its heading, which had no editor to go to until
    // now.
    this.#goToHeading();
    if (this.#firstPage.shown()) return;
    requestAnimationFrame(() => {
      performance.mark('editable'); // what a start is measured by
      this.#firstPage.show();
    });
  }

  #close(): void {
    // Both are read before the signals are emptied, as the steps below still need them.
    const [editor, document] = [this.#editor(), this.document()];
    this.#stopFollowing();
    this.#editor.set(null);
    this.document.set(null);
    this.#frontmatter.forget();
    if (editor) {
      // The path input may already name the next page. Going from a.md to b.md, the place has to
      // be kept under a.md, which the old document still knows.
      editor.destroy(document?.path ?? this.path());
      this.#pluginHost.release();
    }
    // An editor removed in the middle of a word may never tell that the word ended, so the hold is
    // lifted here, before the document is released.
    document?.hold(false);
    if (document) void this.#engine.releaseDocument(document);
  }
}
