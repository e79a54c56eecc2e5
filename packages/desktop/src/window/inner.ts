// Names that the page script and the shell share. Runs on both sides.

/** The two functions by which page and shell reach each other. The page's own scripts never see the first. */
export const WIRE = { outlet: '__corvelaneOut', inlet: '__corvelaneIn' };

/** What windows need for themselves, beside the application's channels. */
export const INNER = {
  ready: 'desktop.ready',
  leave: 'desktop.leave',
  focus: 'desktop.focus',
  resized: 'desktop.resized',
  asking: 'desktop.asking',
  edit: 'desktop.edit',
  files: 'desktop.files',
  menus: 'desktop.menus',
  menuStates: 'desktop.menu-states',
  menuChosen: 'desktop.menu-chosen',
  frameKey: 'desktop.frame-key',
};

/** Where frames of other origins report keys that they have no use for. */
export const FRAME_KEYS = { world: 'corvelane-keys', outlet: '__corvelaneKey' };

/** Between the shell and the page of a question. */
export const QUESTION = {
  answer: 'question.answer',
  taller: 'question.taller',
  list: 'question.list',
  findTyped: 'question.find-typed',
  makeFolder: 'question.make-folder',
  exists: 'question.exists',
};
