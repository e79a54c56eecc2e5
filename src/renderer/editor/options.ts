import type { EditorState } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { HighlightColor, PluginDecorationRule, PluginSnippet } from '@corvelane/protocol';
import type { Awareness } from 'y-protocols/awareness';
import type * as Y from 'yjs';

/** Ends what was mounted or started. */
export type Teardown = () => void;

/** Fills an element that the editor gives, so that the editor can show components without knowing their framework. */
export type Mount<Content> = (element: HTMLElement, content: Content) => Teardown;

/** What `createEditor` takes. An ability whose callback is missing is left out of the editor. */
export interface EditorOptions {
  readonly parent: HTMLElement;
  /** The shared text that the editor shows and changes. Without it the editor has a text of its own. */
  readonly ytext?: Y.Text;
  readonly awareness?: Awareness;
  readonly initialText?: string;
  readonly readOnly?: boolean;
  readonly sourceMode?: boolean;
  readonly preferences?: Partial<EditorPreferences>;
  readonly pluginExtensions?: PluginEditorExtensions;
  readonly placeholder?: string;
  /** Lets the last line scroll up to the top, unless false. */
  readonly scrollPastEnd?: boolean;

  /** The address that an image, named in the text by path or address, is loaded from. */
  resolveImage?(source: string): string;
  /** The Markdown text of an embedded page; null when there is none to show. */
  resolveEmbed?(target: string): Promise<string | null>;
  resolveLinkMeta?(url: string): Promise<LinkMetadata | null>;
  /** The paths of all pages and canvases. */
  documentList?(): readonly string[];
  onWikiLinkClick?(target: string): void;
  onLinkClick?(url: string): void;
  /** Stores a file and answers the path to link to. */
  onFileDrop?(file: File): Promise<string>;
  onFileDropError?(file: File): void;
  onCopyHeadingLink?(heading: string): void;

  /** Gets the whole text, so it costs more the longer the text is: meant for short ones. */
  onChange?(text: string): void;
  /** The lines, counted from 1, that start a folded heading or list item. */
  onFoldsChange?(lines: readonly number[]): void;
  /** Folding was switched on, and nothing had been folded when it was switched off. */
  onFoldingEnabled?(): void;
  /** The selection, the text or the focus changed. */
  onSelectionChange?(view: EditorView): void;

  readonly mountCanvas?: Mount<string>;
  readonly mountLinkPopover?: Mount<LinkPopoverContent>;
  readonly mountTableBar?: Mount<TableBarContent>;
  readonly mountBlockEdit?: Mount<BlockEditContent>;
  readonly mountBubbleHighlight?: Mount<HighlightControlContent>;
}

/** What `createEditor` answers. */
export interface EditorHandle {
  readonly view: EditorView;
  setSourceMode(on: boolean): void;
  setReadOnly(on: boolean): void;
  setPluginExtensions(extensions: PluginEditorExtensions): void;
  setPreferences(preferences: Partial<EditorPreferences>): void;
  /** Goes on with another shared text, keeping cursor, scroll position and folds. Undo begins anew. */
  bindTo(ytext: Y.Text, awareness?: Awareness): void;
  /** Lines count from 1. */
  foldedHeadingLines(): readonly number[];
  foldHeadingLines(lines: readonly number[]): void;
  /** Does nothing without `onFileDrop`. */
  insertFiles(files: readonly File[]): void;
  destroy(): void;
}

export interface EditorPreferences {
  readonly lineNumbers: boolean;
  readonly foldHeadings: boolean;
  readonly foldLists: boolean;
  readonly autoPairBrackets: boolean;
  readonly spellcheck: boolean;
}

export const EDITOR_PREFERENCE_DEFAULTS: EditorPreferences = {
  lineNumbers: false,
  foldHeadings: true,
  foldLists: true,
  autoPairBrackets: true,
  spellcheck: false,
};

/**
 * What each extension of the editor is made from: the options of its editor, and what the editor lends to its
 * extensions. An extension names only what it needs, as in `({ onLinkClick }: Pick<EditorContext, 'onLinkClick'>)`.
 */
export interface EditorContext extends EditorOptions {
  /** Shows a page inside a page: read-only, with pictures and links, without embeds of its own. */
  mountNested: Mount<string>;
  /** The plugins' additions as they are now; a completion asks anew each time. */
  currentPluginExtensions(): PluginEditorExtensions;
}

export interface LinkMetadata {
  readonly title: string | null;
  readonly description: string | null;
  readonly siteName: string | null;
  readonly image: string | null;
}

/* What the floating controls are given to show and to do. */

export interface LinkPopoverContent {
  readonly target: string;
  readonly kind: 'page' | 'url';
  /** A bare address: there is no label that could stay without the link. */
  readonly autolink: boolean;
  readonly readOnly: boolean;
  open(): void;
  setTarget(target: string): void;
  unlink(): void;
  focusEditor(): void;
}

export type ColumnAlignment = 'left' | 'center' | 'right' | null;

export interface TableBarState {
  /** The focused body row; null in the header row and without focus. */
  readonly row: number | null;
  readonly column: number | null;
  readonly inHeader: boolean;
  readonly rowCount: number;
  readonly columnCount: number;
  readonly alignment: ColumnAlignment;
}

export interface TableBarActions {
  insertRowAbove(): void;
  insertRowBelow(): void;
  moveRowUp(): void;
  moveRowDown(): void;
  deleteRow(): void;
  insertColumnLeft(): void;
  insertColumnRight(): void;
  moveColumnLeft(): void;
  moveColumnRight(): void;
  deleteColumn(): void;
  setAlignment(alignment: Exclude<ColumnAlignment, null>): void;
  editMarkdown(): void;
  deleteTable(): void;
}

export interface TableBarContent {
  readonly state: TableBarState;
  readonly actions: TableBarActions;
}

export interface BlockEditContent {
  /** Shows the block's source. */
  edit(): void;
}

export interface HighlightControlContent {
  readonly active: ReadonlySet<string>;
  /** Null stands for the plain colour. */
  set(color: HighlightColor | null): void;
  remove(): void;
}

/* What plugins add. */

export interface PluginEditorExtensions {
  readonly snippets: readonly PluginSnippet[];
  readonly decorations: readonly { readonly pluginId: string; readonly rule: PluginDecorationRule }[];
  readonly frontmatter?: Readonly<Record<string, unknown>>;
  /** A plugin's rules took too long, and are not applied any more. */
  onOverBudget?(pluginId: string): void;
  /** May change the text around the cursor as part of what was just typed. */
  onType?(request: OnTypeRequest): OnTypeEdit | null;
  suggest?(request: SuggestRequest): Promise<readonly EditorSuggestion[]>;
}

/** Offsets are those of the window's text. */
export interface OnTypeRequest {
  readonly window: { readonly text: string; readonly start: number };
  readonly cursor: number;
  readonly change: { readonly from: number; readonly to: number; readonly inserted: string };
}

export interface OnTypeEdit {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

export interface SuggestRequest {
  readonly prefix: string;
  readonly cursor: number;
}

export interface EditorSuggestion {
  readonly label: string;
  readonly detail?: string;
  readonly insert: string;
}

/** The formats at the cursor, by their keys. */
export type ActiveFormats = (state: EditorState) => ReadonlySet<string>;
