import type { Command, EditorView } from '@codemirror/view';
import type { HighlightColor } from '@corvelane/protocol';
import { editorRedo, editorUndo } from '../core/undo.ts';
import { TableView } from '../tables/table-view.ts';
import { clearFormatting } from './clear-formatting.ts';
import { highlightIn, removeHighlights, toggleHighlight } from './highlight.ts';
import { insertTable } from './insert-table.ts';
import {
  insertCallout,
  insertCodeBlock,
  insertDiagram,
  insertEmbed,
  insertLink,
  insertMath,
  insertRule,
} from './inserts.ts';
import { toggleHeading, toggleLines } from './line-formats.ts';
import { runInPage, runInText } from './run-edit.ts';
import { toggleFormat } from './toggle-format.ts';

export { activeFormats } from './active-formats.ts';

const takeStep =
  (step: Command): Command =>
  (view) =>
    TableView.openIn(view)?.step(step) ?? step(view);

const COMMANDS: Readonly<Record<string, Command>> = {
  undo: takeStep(editorUndo),
  redo: takeStep(editorRedo),

  bold: runInText(toggleFormat('StrongEmphasis')),
  italic: runInText(toggleFormat('Emphasis')),
  strike: runInText(toggleFormat('Strikethrough')),
  highlight: runInText(toggleHighlight),
  code: runInText(toggleFormat('InlineCode')),
  link: runInText(insertLink),
  clear: runInText(clearFormatting),
  embed: runInText(insertEmbed),

  h1: runInPage(toggleHeading(1)),
  h2: runInPage(toggleHeading(2)),
  h3: runInPage(toggleHeading(3)),
  ul: runInPage(toggleLines('ul')),
  ol: runInPage(toggleLines('ol')),
  task: runInPage(toggleLines('task')),
  quote: runInPage(toggleLines('quote')),
  codeblock: runInPage(insertCodeBlock),
  hr: runInPage(insertRule),
  callout: runInPage(insertCallout('note')),
  math: runInPage(insertMath),
  mermaid: runInPage(insertDiagram),
  table: insertTable,
};

/** Runs the command of a key; an unknown key does nothing. Answers whether anything was done. */
export const runCommand = (view: EditorView, key: string): boolean =>
  Object.hasOwn(COMMANDS, key) && COMMANDS[key]!(view);

/** Null stands for the plain colour. */
export const setHighlight = (view: EditorView, color: HighlightColor | null): boolean =>
  runInText(highlightIn(color))(view);

export const removeHighlight: Command = runInText(removeHighlights);
