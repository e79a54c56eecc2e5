// Names of new pages that every system accepts.

const NAME_BYTES = 255;
const PAGE_EXTENSION = '.md';

const withoutEndDots = (text) => text.replace(/[.\s]+$/, '');

/** Cuts a name so that it fits into a file name with the suffix and the extension. */
export function cutName(name, suffix = '') {
  const encoder = new TextEncoder();
  let room = NAME_BYTES - encoder.encode(suffix + PAGE_EXTENSION).length;
  let cut = '';
  for (const character of name) {
    room -= encoder.encode(character).length;
    if (room < 0) return withoutEndDots(cut);
    cut += character;
  }
  return cut;
}

export function fileName(value) {
  const name = String(value)
    // oxlint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001f\u007f/\\<>:"|?*]|\[\[|\]\]/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[.\s]+/, '');
  const stem = cutName(withoutEndDots(name));
  return /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/i.test(stem) ? `${stem}_` : stem;
}
