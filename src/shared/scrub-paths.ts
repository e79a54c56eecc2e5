// What a report must not tell of the person's folders. Every process scrubs its own reports with these rules.

export interface ScrubPlaces {
  home: string;
  /** Absolute paths, scrubbed in this order. */
  workspaceRoots: readonly string[];
  /** What stands for an address of the window, whose route names the open page. */
  address?: (address: string) => string;
}

const WORKSPACE_FILE = '<workspace file>';
const ADDRESS_MARK = '#/';
const NAME_CHARACTER = /^[\p{L}\p{N}_-]/u;
const QUOTES = '\'"`';
const ADDRESS_DELIMITER = /[\s'"`]/;
const CANNOT_CONTINUE_A_NAME = /[\s,)\]};:'"`]/;
const CLOSES_A_PATH = ')]},;:.';

/** Scrubs a report in place. */
export function scrubPaths<Report extends object>(report: Report, places: ScrubPlaces): Report {
  scrubStrings(report, places);
  return report;
}

export const scrubStrings = (tree: object, places: ScrubPlaces): void => rewriteStrings(tree, textScrubber(places));

export const scrubText = (text: string, places: ScrubPlaces): string => textScrubber(places)(text);

export function textScrubber({ home, workspaceRoots, address = withFirstSegment }: ScrubPlaces) {
  const workspaceForms = workspaceRoots.flatMap(writtenForms);
  const homeForms = writtenForms(home);
  return (text: string): string => {
    let scrubbed = text.replace(/[^\s'"`]+/g, (word) => (word.includes(ADDRESS_MARK) ? address(word) : word));
    for (const form of workspaceForms) scrubbed = replaceEach(scrubbed, form, WORKSPACE_FILE, endOfPath);
    for (const form of homeForms) scrubbed = replaceEach(scrubbed, form, '~', (_text, _at, after) => after);
    return scrubbed;
  };
}

/** Rewrites every text in records and lists, and the keys of records. Instances of classes are left alone. */
export function rewriteStrings(tree: object, rewrite: (text: string) => string): void {
  const seen = new Set<object>();
  const walk = (node: object): void => {
    if (seen.has(node)) return;
    seen.add(node);
    const fields = node as Record<string, unknown>;
    for (const [key, value] of Object.entries(node)) {
      const name = Array.isArray(node) ? key : rewrite(key);
      if (name !== key) delete fields[key];
      fields[name] = typeof value === 'string' ? rewrite(value) : value;
      if (isTree(value)) walk(value);
    }
  };
  walk(tree);
}

function isTree(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return Array.isArray(value) || prototype === Object.prototype || prototype === null;
}

const withFirstSegment = (address: string): string => address.replace(/(#\/[^/?;#]*).*/s, '$1');

/** As the system writes the path, composed or not, and as part of a file address. */
function writtenForms(path: string): string[] {
  const bare = path.replace(/(?<![\\/])[\\/]+$/, '');
  if (!bare) return [];
  const forms = ['NFC', 'NFD'].flatMap((form) => {
    const written = bare.normalize(form);
    const url = new URL('file:///');
    url.pathname = written.replaceAll('%', '%25');
    return [written, url.pathname];
  });
  return [...new Set(forms)];
}

/** Where the path ends that begins at one place and goes on after the form that was found there. */
type EndOf = (text: string, at: number, after: number) => number;

function replaceEach(text: string, form: string, replacement: string, endOf: EndOf): string {
  let result = '';
  let done = 0;
  let at = text.indexOf(form);
  while (at !== -1) {
    const after = at + form.length;
    if (NAME_CHARACTER.test(text.slice(after, after + 2))) {
      // Another folder, whose name only begins like this one's.
      at = text.indexOf(form, at + 1);
      continue;
    }
    result += text.slice(done, at) + replacement;
    done = endOf(text, at, after);
    at = text.indexOf(form, done);
  }
  return result + text.slice(done);
}

function endOfPath(text: string, at: number, after: number): number {
  const lineFeed = text.indexOf('\n', after);
  const line = text.slice(0, lineFeed === -1 ? text.length : lineFeed);
  const quote = line.charAt(at - 1);
  return quote && QUOTES.includes(quote) ? endOfQuoted(line, after, quote) : endOfUnquoted(line, after);
}

/** A name may hold its own quote, so only one that nothing of a name follows closes it. */
function endOfQuoted(line: string, after: number, quote: string): number {
  for (let end = line.indexOf(quote, after); end !== -1; end = line.indexOf(quote, end + 1)) {
    const next = line.charAt(end + 1);
    if (!next || CANNOT_CONTINUE_A_NAME.test(next)) return end;
  }
  return line.length;
}

/** Leaves the line and column that follow a path, and the punctuation around it. */
function endOfUnquoted(line: string, after: number): number {
  const length = line.slice(after).search(ADDRESS_DELIMITER);
  let end = length === -1 ? line.length : after + length;
  for (;;) {
    const before = end;
    while (end > after && CLOSES_A_PATH.includes(line.charAt(end - 1))) end -= 1;
    let digits = end;
    while (digits > after && /\d/.test(line.charAt(digits - 1))) digits -= 1;
    if (digits < end && digits > after && line.charAt(digits - 1) === ':') end = digits - 1;
    if (end === before) return end;
  }
}
