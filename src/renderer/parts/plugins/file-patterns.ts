import picomatch from 'picomatch';
import type { TreeDecoration } from '../files/plugins-in-tree.ts';
import type { Contributions, PluginView } from './contributions.ts';

type Matches = (path: string) => boolean;

/** Which files plugins show, and how they mark them in the tree. */
export function filePatterns({ views, tree }: Pick<Contributions, 'views' | 'tree'>) {
  const byPattern = views
    .flatMap((view) => withMatcher(view, view.pattern))
    .sort(([a], [b]) => compare(a.pluginId, b.pluginId) || compare(a.viewId, b.viewId));
  const rules = tree.flatMap((rule) => withMatcher(rule, rule.match));
  return {
    viewFor: (path: string): PluginView | null => byPattern.find(([, matches]) => matches(path))?.[0] ?? null,
    decorationFor: (path: string): TreeDecoration | null => rules.find(([, matches]) => matches(path))?.[0] ?? null,
  };
}

/** Nothing for a pattern that cannot be read. */
function withMatcher<Entry>(entry: Entry, pattern: string | undefined): [Entry, Matches][] {
  if (pattern === undefined) return [];
  try {
    // Without a slash it is about the file's name, whatever the folder.
    return [[entry, picomatch(pattern, { nocase: true, windows: false, basename: !pattern.includes('/') })]];
  } catch {
    return [];
  }
}

const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
