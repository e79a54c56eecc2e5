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
  /** It is one field of a form, so Tab leads to the next one where it has no list item to move. */
  readonly inForm?: boolean;
  /** Lets the last line scroll up to the top, unless false. */
  readonly scrollPastEnd?: boolean;

  /** The address that an image, named in the text by path or address, is loaded from. */
  readonly resolveImage?: (source: string) => string;
  /** The Markdown text of an embedded page; null when there is none to show. */
  readonly resolveEmbed?: (target: string) => Promise<string | null>;
  readonly resolveLinkMeta?: (url: string) => Promise<LinkMetadata | null>;
  /** The paths of all pages and canvases. */
  readonly documentList?: () => readonly string[];
  /** What to write in a link to one of them: its name, or more where the name alone would lead elsewhere. */
  readonly linkTargetFor?: (path: string, name: string) => string;
  readonly onWikiLinkClick?: (target: string) => void;
  readonly onLinkClick?: (url: string) => void;
  /** Stores a file and answers the path to link to. */
  readonly onFileDrop?: (file: File) => Promise<string>;
  readonly onFileDropError?: (file: File) => void;
  readonly onCopyHeadingLink?: (heading: string) => void;

  /** Gets the whole text, so it costs more the longer the text is: meant for short ones. */
  readonly onChange?: (text: string) => void;
  /** The lines, counted from 1, that start a folded heading or list item. */
  readonly onFoldsChange?: (lines: readonly number[]) => void;
  /** Folding was switched on, and nothing had been folded when it was switched off. */
  readonly onFoldingEnabled?: () => void;
  /** The selection, the text or the focus changed, or the parser has reached the cursor. */
  readonly onSelectionChange?: (view: EditorView) => void;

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
  readonly mountNested: Mount<string>;
  /** The plugins' additions as they are now; a completion asks anew each time. */
  readonly currentPluginExtensions: () => PluginEditorExtensions;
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
  readonly open: () => void;
  readonly setTarget: (target: string) => void;
  readonly unlink: () => void;
  readonly focusEditor: () => void;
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
  readonly insertRowAbove: () => void;
  readonly insertRowBelow: () => void;
  readonly moveRowUp: () => void;
  readonly moveRowDown: () => void;
  readonly deleteRow: () => void;
  readonly insertColumnLeft: () => void;
  readonly insertColumnRight: () => void;
  readonly moveColumnLeft: () => void;
  readonly moveColumnRight: () => void;
  readonly deleteColumn: () => void;
  readonly setAlignment: (alignment: Exclude<ColumnAlignment, null>) => void;
  readonly editMarkdown: () => void;
  readonly deleteTable: () => void;
}

export interface TableBarContent {
  readonly state: TableBarState;
  readonly actions: TableBarActions;
}

export interface BlockEditContent {
  /** Shows the block's source. */
  readonly edit: () => void;
}

export interface HighlightControlContent {
  readonly active: ReadonlySet<string>;
  /** Null stands for the plain colour. */
  readonly set: (color: HighlightColor | null) => void;
  readonly remove: () => void;
}

/* What plugins add. */

export interface PluginEditorExtensions {
  readonly snippets: readonly PluginSnippet[];
  readonly decorations: readonly { readonly pluginId: string; readonly rule: PluginDecorationRule }[];
  readonly frontmatter?: Readonly<Record<string, unknown>>;
  /** A plugin's rules took too long, and are not applied any more. */
  readonly onOverBudget?: (pluginId: string) => void;
  /** May change the text around the cursor as part of what was just typed. */
  readonly onType?: (request: OnTypeRequest) => OnTypeEdit | null;
  readonly suggest?: (request: SuggestRequest) => Promise<readonly EditorSuggestion[]>;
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
