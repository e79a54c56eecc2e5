import { autocompletion } from '@codemirror/autocomplete';
import { defaultKeymap } from '@codemirror/commands';
import { syntaxTree } from '@codemirror/language';
import { Compartment, EditorState, type Extension } from '@codemirror/state';
import { EditorView, keymap, placeholder, scrollPastEnd } from '@codemirror/view';
import type { Awareness } from 'y-protocols/awareness';
import type * as Y from 'yjs';
import { afterEachKey } from './completions/after-each-key.ts';
import { completionIcon } from './completions/completion-icon.ts';
import { cursor } from './core/cursor.ts';
import { find } from './core/find.ts';
import { frontmatterEnd } from './core/frontmatter.ts';
import { lineEndings } from './core/line-endings.ts';
import { longLines } from './core/long-lines.ts';
import { listKeys } from './core/list-keys.ts';
import { markdownLanguage } from './core/markdown-language.ts';
import { Preferences } from './core/preferences.ts';
import { changeTo, sharedText } from './core/shared-text.ts';
import { textDirection } from './core/text-direction.ts';
import { textStyle } from './core/text-style.ts';
import { typing } from './core/typing.ts';
import { ownUndo } from './core/undo.ts';
import { wordBreaks } from './core/word-breaks.ts';
import { ALWAYS, COMPLETIONS, LIVE_PREVIEW } from './extensions.ts';
import { foldedLines, foldLines } from './folding/folding.ts';
import type { EditorContext, EditorHandle, EditorOptions, PluginEditorExtensions } from './options.ts';
import { uploadFiles } from './paste/upload-files.ts';
import { revealTracking } from './preview/reveal.ts';
import { pluginExtensions } from './plugins/plugin-extensions.ts';

const NO_PLUGINS: PluginEditorExtensions = { snippets: [], decorations: [] };

/** Builds an editor for Markdown. Every text of the application that is written in Markdown is written in one. */
export function createEditor(options: EditorOptions): EditorHandle {
  let { readOnly = false, sourceMode = false } = options;
  let plugins = options.pluginExtensions ?? NO_PLUGINS;
  let shared = options.ytext && sharedText(options.ytext, options.awareness);
  const context: EditorContext = { ...options, mountNested: nested(options), currentPluginExtensions: () => plugins };
  const preferences = new Preferences(options);
  const groups = {
    text: new Compartment(),
    preview: new Compartment(),
    plugins: new Compartment(),
    readOnly: new Compartment(),
  };
  const preview = (): Extension => (sourceMode ? [] : LIVE_PREVIEW.map((extension) => extension(context)));

  const doc = EditorState.create({
    doc: options.ytext?.toString() ?? options.initialText ?? '',
    extensions: lineEndings,
  }).doc;
  const state = EditorState.create({
    doc,
    selection: { anchor: frontmatterEnd(doc) },
    extensions: [
      EditorView.editorAttributes.of({ class: 'cvl-editor' }),
      EditorView.contentAttributes.of({ 'aria-label': 'Text' }),
      lineEndings,
      groups.text.of(shared?.extension ?? ownUndo),
      typing,
      listKeys(options),
      revealTracking,
      longLines,
      wordBreaks,
      keymap.of(defaultKeymap.filter(({ key }) => key !== 'Mod-i')), // in the menu it is "Italic"
      markdownLanguage,
      groups.preview.of(preview()),
      preferences.extension(readOnly),
      groups.plugins.of(pluginExtensions(plugins)),
      textStyle,
      textDirection,
      EditorView.lineWrapping,
      groups.readOnly.of(readOnlyState(readOnly)),
      cursor,
      options.scrollPastEnd === false ? [] : scrollPastEnd(),
      options.placeholder ? placeholder(options.placeholder) : [],
      autocompletion({
        override: COMPLETIONS.map((source) => afterEachKey(source(context))),
        // Until an open list has followed the last key it takes no Enter, which would break the line instead.
        activateOnTypingDelay: 20,
        icons: false,
        addToOptions: [completionIcon],
      }),
      find,
      ALWAYS.map((extension) => extension(context)),
      listeners(options),
      doc.length === 0 ? firstContent() : [],
    ],
  });
  const view = new EditorView({ state, parent: options.parent });

  return {
    view,
    setSourceMode(on) {
      if (on === sourceMode) return;
      sourceMode = on;
      view.dispatch({ effects: groups.preview.reconfigure(preview()) });
    },
    setReadOnly(on) {
      if (on === readOnly) return;
      readOnly = on;
      view.dispatch({
        effects: [groups.readOnly.reconfigure(readOnlyState(on)), preferences.reconfigure(on)],
      });
    },
    setPluginExtensions(extensions) {
      plugins = extensions;
      view.dispatch({ effects: groups.plugins.reconfigure(pluginExtensions(extensions)) });
    },
    setPreferences: (changes) => preferences.set(view, changes),
    bindTo(ytext: Y.Text, awareness?: Awareness) {
      // First apart from the old text, so that neither hears of what makes this document like the other.
      const change = changeTo(view.state.doc, ytext.toString());
      view.dispatch({ effects: groups.text.reconfigure([]), ...(change && { changes: change }) });
      shared?.destroy();
      shared = sharedText(ytext, awareness);
      view.dispatch({ effects: groups.text.reconfigure(shared.extension) });
    },
    foldedHeadingLines: () => foldedLines(view.state),
    foldHeadingLines: (lines) => foldLines(view, lines),
    insertFiles(files) {
      if (options.onFileDrop) void uploadFiles(view, files, view.state.selection.main.from, options);
    },
    destroy() {
      view.destroy();
      shared?.destroy();
    },
  };
}

const readOnlyState = (readOnly: boolean): Extension => [
  EditorState.readOnly.of(readOnly),
  EditorView.editable.of(!readOnly),
];

const nested =
  ({ resolveImage, onWikiLinkClick, onLinkClick, mountLinkPopover }: EditorOptions): EditorContext['mountNested'] =>
  (parent, initialText) => {
    const editor = createEditor({
      parent,
      initialText,
      readOnly: true,
      scrollPastEnd: false,
      resolveImage,
      onWikiLinkClick,
      onLinkClick,
      mountLinkPopover,
    });
    editor.view.dispatch({ selection: { anchor: editor.view.state.doc.length } });
    return () => editor.destroy();
  };

const listeners = ({ onChange, onSelectionChange }: EditorOptions): Extension => [
  onChange
    ? EditorView.updateListener.of(({ docChanged, state }) => {
        if (docChanged) onChange(state.doc.toString());
      })
    : [],
  onSelectionChange
    ? EditorView.updateListener.of(({ selectionSet, docChanged, focusChanged, startState, state, view }) => {
        const { head } = state.selection.main;
        const isReached = syntaxTree(startState).length < head && syntaxTree(state).length >= head;
        if (selectionSet || docChanged || focusChanged || isReached) onSelectionChange(view);
      })
    : [],
];

/** A text that arrives after its editor has the cursor where a text given at once would have it. */
function firstContent(): Extension {
  let waiting = true;
  return EditorView.updateListener.of(({ state, view }) => {
    if (!waiting || state.doc.length === 0) return;
    waiting = false;
    const anchor = frontmatterEnd(state.doc);
    if (anchor === 0 || state.selection.main.anchor !== 0 || view.hasFocus) return;
    queueMicrotask(() => view.dispatch({ selection: { anchor } }));
  });
}
