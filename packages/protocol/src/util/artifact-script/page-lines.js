// A page as lines that keep their endings, so that an edit changes nothing but the lines it means.

export function splitLines(markdown) {
  const pieces = String(markdown).split('\n');
  // The last piece has no line feed behind it, so "a\n" gives "a" and then an empty line without
  // an ending.
  const last = pieces.pop();
  const lines = pieces.map((piece) =>
    piece.endsWith('\r') ? { text: piece.slice(0, -1), ending: '\r\n' } : { text: piece, ending: '\n' },
  );
  return [...lines, { text: last, ending: '' }];
}

const joinLines = (lines) => lines.map(({ text, ending }) => text + ending).join('');

/**
 * A break inside the text would make two lines of one and move the indexes behind it.
 */
export function oneLine(value) {
  const text = String(value);
  if (/[\r\n]/.test(text)) throw new Error('A line cannot hold a line break.');
  return text;
}

/**
 * The end is exclusive. Inserting passes one more than the number of lines, so that new lines can
 * also go behind the last.
 */
function checkIndex(index, end) {
  if (!Number.isInteger(index) || index < 0 || index >= end) throw new RangeError(`The page has no line ${index}.`);
}

export function setLine(markdown, index, text) {
  const lines = splitLines(markdown);
  checkIndex(index, lines.length);
  lines[index].text = oneLine(text);
  return joinLines(lines);
}

export function insertLines(markdown, index, texts) {
  const lines = splitLines(markdown);
  checkIndex(index, lines.length + 1);
  const isEnded = (line) => line.ending !== '';
  // The nearest ended line before the index sets the ending, then the first one behind it.
  const { ending } = lines.slice(0, index).findLast(isEnded) ?? lines.slice(index).find(isEnded) ?? { ending: '\n' };
  const inserted = texts.map((text) => ({ text: oneLine(text), ending }));
  if (inserted.length && index === lines.length) {
    // The old last line had no ending and needs one now; the new last line gives its own up, so
    // the page still ends without a break.
    lines[index - 1].ending = ending;
    inserted.at(-1).ending = '';
  }
  return joinLines(lines.toSpliced(index, 0, ...inserted));
}
