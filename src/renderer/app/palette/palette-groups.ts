import { fuzzyFilter } from '../../ui/behaviour/fuzzy-filter.ts';
import type { AppCommand } from '../commands/command-registry.ts';

type Listed = Pick<AppCommand, 'id' | 'group' | 'title'>;

interface PaletteGroup<Command> {
  label: string;
  commands: Command[];
}

const GROUPS = ['Navigate', 'Page', 'View', 'Team', 'Search', 'Appearance', 'Workspace', 'Plugins', 'Settings'];
const MOST_RECENT = 5;

/** What the palette lists: everything by group, the newest first; or what fits the query, best first. */
export function paletteGroups<Command extends Listed>(
  available: readonly Command[],
  recentIds: readonly string[],
  query: string,
): PaletteGroup<Command>[] {
  const groups = query.trim()
    ? [{ label: 'Commands', commands: fuzzyFilter(available, query, ({ group, title }) => `${group}: ${title}`) }]
    : grouped(available, recentIds);
  return groups.filter(({ commands }) => commands.length);
}

function grouped<Command extends Listed>(available: readonly Command[], recentIds: readonly string[]) {
  const recent = recentIds.flatMap((id) => available.find((command) => command.id === id) ?? []).slice(0, MOST_RECENT);
  const others = available.filter((command) => !recent.includes(command));
  return [
    { label: 'Recent', commands: recent },
    ...GROUPS.map((label) => ({ label, commands: others.filter(({ group }) => group === label) })),
  ];
}
