import { decodeHTML, decodeHTMLAttribute } from 'entities/decode';

// Reads what a foreign page says of itself. Each character is looked at a fixed number of times, whatever the page
// holds: an expression that tries and goes back would let a hostile page stop the whole application.

const HEADLESS_SCAN_CHARS = 60_000;

const META = /<meta(?=[\s/])/gi;
/** An attribute, with its value if that stands in quotes; or the end of the tag. */
const ATTRIBUTE = /([^\s"'>/=]+)(?:=(?:"([^"]*)"|'([^']*)'))?|>/g;
const TITLE = /<title/gi;
const END_OF_TITLE = /<\/title>/iy;

/** What one meta element says of one thing. */
interface Statement {
  about: string;
  content: string;
  /** Its content stands before its name, which counts only after all those written the other way round. */
  reversed: boolean;
}

export class PageHead {
  readonly #head: string;
  readonly #statements: readonly Statement[];

  constructor(html: string) {
    const end = html.search(/<\/head\s*>/i);
    this.#head = html.slice(0, end === -1 ? HEADLESS_SCAN_CHARS : end);
    this.#statements = statementsIn(this.#head);
  }

  /** The first content that says anything about one of these, asked in this order. */
  meta(...names: readonly string[]): string | null {
    for (const name of names) {
      for (const reversed of [false, true]) {
        const found = this.#statements.find((each) => each.about === name && each.reversed === reversed);
        const text = found && decodeHTMLAttribute(found.content).trim();
        if (text) return text;
      }
    }
    return null;
  }

  title(): string | null {
    TITLE.lastIndex = 0;
    while (TITLE.test(this.#head)) {
      const start = this.#head.indexOf('>', TITLE.lastIndex) + 1;
      const end = start && this.#head.indexOf('<', start);
      if (end <= 0) return null;
      END_OF_TITLE.lastIndex = end;
      if (END_OF_TITLE.test(this.#head)) return decodeHTML(this.#head.slice(start, end)).trim() || null;
      TITLE.lastIndex = end;
    }
    return null;
  }
}

function statementsIn(head: string): Statement[] {
  const statements: Statement[] = [];
  META.lastIndex = 0;
  while (META.test(head)) {
    ATTRIBUTE.lastIndex = META.lastIndex;
    const attributes: (readonly [name: string, value: string])[] = [];
    let found = ATTRIBUTE.exec(head);
    while (found?.[1]) {
      attributes.push([found[1].toLowerCase(), found[2] ?? found[3] ?? '']);
      META.lastIndex = ATTRIBUTE.lastIndex;
      found = ATTRIBUTE.exec(head);
    }
    const at = attributes.findIndex(([name]) => name === 'content');
    const content = attributes[at]?.[1];
    if (content === undefined) continue;
    for (const [index, [name, value]] of attributes.entries()) {
      if (name !== 'property' && name !== 'name') continue;
      statements.push({ about: value.toLowerCase(), content, reversed: index > at });
    }
  }
  return statements;
}
