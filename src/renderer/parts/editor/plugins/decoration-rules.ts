import { PLUGIN_DECORATION_COLORS, type PluginDecorationRule } from '@corvelane/protocol/model/plugins/plugin-editor';
import type { PluginEditorExtensions } from '../options.ts';

/** A rule that holds for the page at hand. */
export interface CompiledRule {
  readonly pluginId: string;
  readonly classes: string;
  /** Where it matches on a line; a rule without a pattern is for the whole of each. */
  readonly matches?: (line: string) => Iterable<readonly [from: number, to: number]>;
}

type Regex = ReturnType<typeof import('re2js').RE2JS.compile>;

/** Patterns of plugins run on an engine that takes no longer than the text is long, and that is loaded for the first. */
export async function compileRules({ decorations, frontmatter = {} }: PluginEditorExtensions): Promise<CompiledRule[]> {
  const rules = decorations.filter(({ rule }) => holdsFor(rule, frontmatter) && classesOf(rule));
  if (!rules.length) return [];
  const compile = rules.some(({ rule }) => rule.match.pattern) ? await patternCompiler() : () => null;
  return rules.flatMap(({ pluginId, rule }): CompiledRule[] => {
    const classes = classesOf(rule);
    if (!rule.match.pattern) return [{ pluginId, classes }];
    const regex = compile(rule.match.pattern);
    return regex ? [{ pluginId, classes, matches: (line) => matchesIn(regex, line) }] : [];
  });
}

function holdsFor({ match: { frontmatter: test } }: PluginDecorationRule, frontmatter: object): boolean {
  if (!test) return true;
  const value: unknown = Object.hasOwn(frontmatter, test.key) ? Reflect.get(frontmatter, test.key) : undefined;
  return [value]
    .flat()
    .some((one) => ['string', 'number', 'boolean'].includes(typeof one) && String(one) === test.equals);
}

function classesOf({ style: { color, bold, italic, underline } }: PluginDecorationRule): string {
  const names = [
    color && PLUGIN_DECORATION_COLORS.includes(color) && color,
    bold && 'bold',
    italic && 'italic',
    underline && 'underline',
  ];
  return names
    .filter((name) => name)
    .map((name) => `cvl-plugin-deco-${String(name)}`)
    .join(' ');
}

async function patternCompiler(): Promise<(pattern: string) => Regex | null> {
  const { RE2JS, RE2JSException } = await import('re2js');
  return (pattern) => {
    try {
      return RE2JS.compile(pattern);
    } catch (error) {
      if (error instanceof RE2JSException) return null;
      throw error;
    }
  };
}

function* matchesIn(regex: Regex, line: string): Generator<readonly [number, number]> {
  const matcher = regex.matcher(line);
  while (matcher.find()) if (matcher.end() > matcher.start()) yield [matcher.start(), matcher.end()];
}
