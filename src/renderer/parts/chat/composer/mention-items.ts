import { documentBasename, isCanvasPath } from '@corvelane/protocol';
import { z } from '@corvelane/protocol/util/schema';
import type { Engine } from '../../../app/engine/engine.ts';
import type { AgentIdentity } from '../../../ui/agents/agent-identity.ts';
import type { KnownMention, MentionTrigger } from './mentions.ts';
import type { PluginSlashCommand } from './plugins-in-chat.ts';

const MentionType = z.enum(['agent', 'task', 'skill', 'plugin-command', 'page']);
type MentionType = z.infer<typeof MentionType>;

/** Something that a message can name. */
export interface MentionItem {
  type: MentionType;
  /** An agent's id, a path, a skill's key, or a plugin's id and its command's. */
  id: string;
  label: string;
  sublabel: string;
  icon: string;
  face?: AgentIdentity;
}

/** An item that was picked, so that its name counts as a mention from then on. */
export const MentionChip = z.object({ type: MentionType, id: z.string(), label: z.string() });
export type MentionChip = z.infer<typeof MentionChip>;

const MOST_SHOWN = 12;

const isSlash = (type: MentionType): boolean => type === 'skill' || type === 'plugin-command';

export const sameChip = (a: MentionChip, b: MentionChip): boolean => a.type === b.type && a.id === b.id;

/** A task is a page, and is shown and sent as one. */
export const isPage = ({ type }: MentionChip): boolean => type === 'page' || type === 'task';

export const knownMention = (chip: MentionChip): KnownMention => ({
  kind: isPage(chip) ? 'page' : chip.type === 'skill' ? 'skill' : 'agent',
  label: chip.label,
  target: chip.id,
});

export function mentionItems(
  { personas, tasks, skills, documentList }: Pick<Engine, 'personas' | 'tasks' | 'skills' | 'documentList'>,
  commands: readonly PluginSlashCommand[],
): MentionItem[] {
  return [
    ...personas().map(({ id, name, role, icon, color }) => ({
      type: 'agent' as const,
      id,
      label: name,
      sublabel: role || 'agent',
      icon: 'lucideUsers',
      face: { id, name, icon, color },
    })),
    ...tasks().map(({ path, name, schedule }) => ({
      type: 'task' as const,
      id: path,
      label: name,
      sublabel: schedule ?? 'one-off',
      icon: 'lucideZap',
    })),
    ...skills().map(({ key, name }) => ({
      type: 'skill' as const,
      id: key,
      label: key,
      sublabel: name,
      icon: 'lucideSparkles',
    })),
    ...commands.map(({ pluginId, command, token, title }) => ({
      type: 'plugin-command' as const,
      id: `${pluginId}:${command}`,
      label: token,
      sublabel: title,
      icon: 'lucidePuzzle',
    })),
    ...documentList().map((path) => ({
      type: 'page' as const,
      id: path,
      label: documentBasename(path),
      sublabel: path,
      icon: isCanvasPath(path) ? 'lucidePalette' : 'lucideFileText',
    })),
  ];
}

/**
 * What the typed letters may mean, in the order of the items. Where more match than can be shown, those that begin with the
 * letters stay, and those go that only stand in such a folder: nobody could type on to reach a name with a blank in it.
 */
export function matchingItems(items: readonly MentionItem[], { sigil, query }: MentionTrigger): MentionItem[] {
  const wanted = query.toLowerCase();
  const byRank: MentionItem[][] = [[], [], []];
  for (const item of items) {
    if (isSlash(item.type) !== (sigil === '/')) continue;
    const at = item.label.toLowerCase().indexOf(wanted);
    if (at >= 0) byRank[at === 0 ? 0 : 1]!.push(item);
    else if (item.sublabel.toLowerCase().includes(wanted)) byRank[2]!.push(item);
    if (byRank[0]!.length === MOST_SHOWN) break;
  }
  const found = new Set(byRank.flat().slice(0, MOST_SHOWN));
  return items.filter((item) => found.has(item));
}
