// The helper object of a board, made last: everything that it offers stands above.
import { save, saved, typed } from './board-state.js';
import { sentenceOf } from './bridge.js';
import { copy, redraw } from './controls.js';
import { fileName } from './file-names.js';
import { fieldLine, setField, yamlText } from './frontmatter.js';
import { insertLines, setLine } from './page-lines.js';
import { addUnder, findLine, lines } from './sections.js';
import { act, watch } from './steps.js';
import { stop } from './stop.js';

window.cvlArtifact = Object.freeze({
  version: 1,
  lines,
  setLine,
  insertLines,
  addUnder,
  setField,
  fieldLine,
  findLine,
  yamlText,
  fileName,
  act,
  watch,
  typed,
  saved,
  save,
  redraw,
  copy,
  stop,
  sentenceOf,
});
