// Node has no canvas to measure text with. These are average widths over the editor's fonts, in parts of the font
// size, and rather too wide than too narrow: the editor cuts a text off where its element ends.
const WIDTHS = [
  [/[iljI!'|.,:;`]/, 0.32],
  [/[frt()[\]{}/\\"* -]/, 0.42],
  [/[mwMW@%]/, 0.85],
  [/[A-Z&]/, 0.7],
  [/[\u1100-\uffff]|[^\u0000-\uffff]/u, 1],
];
const OTHER = 0.58;
const MONOSPACE = /Cascadia|Comic Shanns/;

export function lineWidth(text, font) {
  const widthOf = MONOSPACE.test(font) ? () => OTHER : characterWidth;
  return parseFloat(font) * Array.from(text).reduce((width, character) => width + widthOf(character), 0);
}

const characterWidth = (character) => WIDTHS.find(([characters]) => characters.test(character))?.[1] ?? OTHER;
