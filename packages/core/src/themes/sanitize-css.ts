import postcss, { CssSyntaxError, type Declaration, type Root } from 'postcss';
import parseValue, { type FunctionNode, type Node } from 'postcss-value-parser';

/** What a reference within the theme's folder is to be replaced with; nothing refuses it. */
type ResolveReference = (reference: string) => string | undefined;

export interface SanitizedCss {
  readonly css: string;
  /** What was taken out, in sentences for the theme's author. */
  readonly dropped: string[];
}

const NOT_PARSED: SanitizedCss = { css: '', dropped: ['the stylesheet could not be parsed'] };
/** Functions that load each of several references, which may be plain strings. */
const LISTS = new Set(['image-set', '-webkit-image-set', 'image']);
/** Functions in whose place the page puts a value from elsewhere, among them those that a sheet defines itself. */
const STANDS_FOR_ANOTHER = /^(?:var|attr|env|if|inherit|--.*)$/is;
const ESCAPED_REFERENCE = 'dropped a declaration with CSS escapes in a url';

/**
 * Makes a stranger's style sheet fit for the window: it loads nothing from outside the theme's folder and styles nothing
 * within the regions that ask for trust. Whoever puts it into a page lets the browser judge it too, which may read it
 * differently.
 */
export function sanitizeThemeCss(css: string, resolve: ResolveReference): SanitizedCss {
  const sheet = hasBrokenString(css) ? null : parse(css);
  if (!sheet) return NOT_PARSED;
  const dropped: string[] = [];
  sheet.walkAtRules(/^(?:import|charset)$/i, (rule) => {
    dropped.push(`dropped @${rule.name.toLowerCase()} of ${rule.params}`);
    rule.remove();
  });
  sheet.walkDecls((declaration) => {
    const problems = settle(declaration, resolve);
    if (problems.length === 0) return;
    dropped.push(...problems);
    declaration.remove();
  });
  return { css: `@scope (html) to (.cvl-secure-root) {\n${sheet.toString()}\n}`, dropped };
}

function parse(css: string): Root | null {
  try {
    return postcss.parse(css);
  } catch (error) {
    if (error instanceof CssSyntaxError) return null;
    throw error;
  }
}

/** For a browser a string ends with its line, for the parser it does not: what follows would be read as something else. */
function hasBrokenString(css: string): boolean {
  const strings = css.match(/\/\*[^]*?\*\/|\\[^]|"(?:[^"\\]|\\[^])*"?|'(?:[^'\\]|\\[^])*'?/g) ?? [];
  return strings.some((text) => /^["']/.test(text) && /[\n\r\f]/.test(text.replaceAll(/\\(?:\r\n|[^])/g, '')));
}

/** Puts the resolved references into a declaration, and answers what speaks against it. */
function settle(declaration: Declaration, resolve: ResolveReference): string[] {
  if (declaration.prop.includes('\\')) return ['dropped declaration with escape in property name'];
  const problems: string[] = [];
  // The parser keeps what was written beside a value without its comments.
  const value = parseValue(declaration.raws.value?.raw ?? declaration.value);

  /** Answers what to write in place of a reference. */
  const settled = (reference: string, name: string): string => {
    if (reference.includes('\\')) problems.push(ESCAPED_REFERENCE);
    else if (!/^data:/i.test(reference)) {
      const address = /^(?:[a-z][a-z\d+.-]*:|\/)/i.test(reference) ? undefined : resolve(reference);
      if (address !== undefined) return address;
      problems.push(`dropped ${name}(${reference})`);
    }
    return reference;
  };
  const settleUrl = (url: FunctionNode, name: string): void => {
    const reference = referenceOf(url);
    const address = settled(reference, name);
    if (address !== reference) url.nodes = [quoted(address, url)];
  };

  const visit = (node: Node): void => {
    if (node.type === 'string') return;
    if (node.type !== 'function') {
      if (node.value.includes('\\')) problems.push('dropped a declaration with CSS escapes');
      return;
    }
    const name = node.value.toLowerCase();
    if (name.includes('\\')) problems.push('dropped a declaration with CSS escapes');
    else if (name === 'src') problems.push('dropped src()');
    else if ((name === 'url' || LISTS.has(name)) && usesVariable(node)) {
      problems.push('dropped a URL-bearing function using var()');
    } else if (name === 'url') settleUrl(node, name);
    else if (LISTS.has(name)) {
      node.nodes = node.nodes.map((part) => {
        if (part.type === 'string') {
          const address = settled(part.value, name);
          return address === part.value ? part : quoted(address, part);
        }
        if (part.type === 'function' && part.value.toLowerCase() === 'url') settleUrl(part, name);
        else visit(part);
        return part;
      });
    } else node.nodes.forEach(visit);
  };
  value.nodes.forEach(visit);

  declaration.value = value.toString();
  delete declaration.raws.value;
  return problems;
}

function referenceOf({ nodes }: FunctionNode): string {
  return nodes.find(({ type }) => type === 'string')?.value ?? parseValue.stringify(nodes).trim();
}

/** Addresses may contain the other kind of quote. */
const quoted = (value: string, { sourceIndex, sourceEndIndex }: Node): Node => ({
  type: 'string',
  quote: '"',
  value,
  sourceIndex,
  sourceEndIndex,
});

function usesVariable(call: FunctionNode): boolean {
  const isPlainUrl = call.value.toLowerCase() === 'url' && !call.nodes.some(({ type }) => type === 'string');
  if (isPlainUrl && /(?<![\w-])var\s*\(/i.test(parseValue.stringify(call.nodes))) return true;
  let found = false;
  parseValue.walk(call.nodes, (node) => {
    found ||= node.type === 'function' && STANDS_FOR_ANOTHER.test(node.value);
  });
  return found;
}
