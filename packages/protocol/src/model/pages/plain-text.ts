// No part of these patterns can run past the next opening mark, which keeps them linear on any text.
const VERBATIM = /\\([!-/:-@[-`{-~])|`([^`]+)`/g;
const LINK = /!?\[([^[\]]*)\]\((?:[^()]|\([^()]*\))*\)/g;
const WIKI_LINK = /!?\[\[([^[\]|]*)(?:\|([^[\]]*))?\]\]/g;
const EMPHASIS = [
  /\*\*(?!\s)((?:[^*]|\*(?!\*))+)(?<!\s)\*\*/g,
  /(?<![\p{L}\p{N}_])__(?!\s)((?:[^_]|_(?!_))+)(?<!\s)__(?![\p{L}\p{N}_])/gu,
  /\*(?!\s)([^*]+)(?<!\s)\*/g,
  /(?<![\p{L}\p{N}_])_(?!\s)([^_]+)(?<!\s)_(?![\p{L}\p{N}_])/gu,
];

/** A line of Markdown as it reads: links by their labels, and without the marks of emphasis and code. */
export function plainText(markdown: string): string {
  const kept: string[] = [];
  // Code and escaped signs step aside while the rest is read. No text holds the character that marks their place.
  let text = markdown
    .replaceAll('\0', '')
    .replace(VERBATIM, (_, sign?: string, code?: string) => `\0${kept.push(sign ?? code!) - 1}\0`);
  text = text.replace(WIKI_LINK, (_, target: string, alias?: string) => alias || target);
  // Twice, for a picture that is a link.
  text = text.replace(LINK, '$1').replace(LINK, '$1');
  for (const pattern of EMPHASIS) text = text.replace(pattern, '$1');
  // oxlint-disable-next-line no-control-regex
  return text.replace(/\0(\d+)\0/g, (_, index: string) => kept[Number(index)]!);
}
