// What word processors and spreadsheets copy is drawn like lists, notes and headings, but not marked as such.

const WORD_LIST = 'p[style*="mso-list:"]';
const WORD_MARKER = '[style*="mso-list:"][style*="Ignore" i]';
const NOTES = '[style*="mso-element:footnote-list"], [style*="mso-element:endnote-list"]';
/** Of a note's number in the text, and of the number that its own text begins with. */
const TO_NOTE = /^#(?:_(?:ftn|edn)\d+|sd(?:foot|end)note\d+sym)$/;
const TO_TEXT = /^#(?:_(?:ftn|edn)ref\d+|sd(?:foot|end)note\d+anc)$/;

/** Gives copied text the elements that it was drawn as. */
export function markUpOfficeHtml(body: HTMLElement): void {
  for (const table of body.querySelectorAll('table')) headTable(table);
  for (const line of body.querySelectorAll('hr, br')) if (line.parentElement!.matches(NOTES)) line.remove();
  // No cell of a Markdown table can hold a list.
  for (const item of body.querySelectorAll(WORD_LIST)) if (item.isConnected && !item.closest('table')) listFrom(item);
}

/** The Markdown for a link between a text and its note; null for any other link. */
export function noteMark(link: HTMLElement): string | null {
  const address = link.getAttribute('href') ?? '';
  const number = link.textContent.replace(/[^\p{L}\p{N}]/gu, '');
  if (!number) return null;
  if (TO_NOTE.test(address)) return `[^${number}]`;
  if (!TO_TEXT.test(address)) return null;
  return /^\s/.test(link.nextSibling?.textContent ?? '') ? `[^${number}]:` : `[^${number}]: `;
}

/** A Markdown table always begins with a heading: the first row, as in most tables that people keep. */
function headTable(table: HTMLTableElement): void {
  const [first] = table.rows;
  if (first && !table.tHead?.rows.length) table.createTHead().append(first);
}

/** Makes one list of a paragraph that is drawn as its first item and of those that follow. */
function listFrom(first: Element): void {
  const open: { level: number; list: HTMLElement }[] = [];
  let next: Element | null = first;
  while (next?.matches(WORD_LIST)) {
    const paragraph: Element = next;
    next = paragraph.nextElementSibling;
    const level = Number(/mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style')!)?.[1] ?? 1);
    const marker = paragraph.querySelector(WORD_MARKER);
    const number = /^\W*(\w+)[.)]/.exec(marker?.textContent ?? '')?.[1];
    const kind = number ? 'ol' : 'ul';
    marker?.remove();

    while (open.length > 1 && open.at(-1)!.level > level) open.pop();
    // Bullets right after numbers are another list.
    if (open.at(-1)?.level === level && open.at(-1)!.list.localName !== kind) open.pop();
    let inner = open.at(-1);
    if (!inner || inner.level < level) {
      const list = paragraph.ownerDocument.createElement(kind);
      if (Number(number) > 1) list.setAttribute('start', number!);
      if (inner) inner.list.lastElementChild!.append(list);
      else paragraph.before(list);
      inner = { level, list };
      open.push(inner);
    }
    const item = paragraph.ownerDocument.createElement('li');
    item.append(...paragraph.childNodes);
    inner.list.append(item);
    paragraph.remove();
  }
}
