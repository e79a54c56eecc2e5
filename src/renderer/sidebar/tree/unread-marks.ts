import { ancestorFolders, type Persona, type UnreadPage } from '@corvelane/protocol';
import { agentIdentity, agentTint } from '../../ui/agents/agent-identity.ts';
import { formatRelativeTime } from '../../ui/format/time.ts';

/** Says who changed a page that the person has not seen since. */
export interface UnreadMark {
  tint: string;
  tooltip: string;
}
type UnreadMarks = ReadonlyMap<string, UnreadMark>;

export function unreadMarks(unread: readonly UnreadPage[], personas: readonly Persona[], now: number): UnreadMarks {
  return new Map(
    unread.map(({ path, by, at }) => {
      const { name, color } = agentIdentity(by.id, personas, by.displayName);
      const tooltip = `Changed by ${name} ${formatRelativeTime(at, now)}`;
      return [path, { tint: color ?? agentTint(by.id), tooltip }];
    }),
  );
}

/** For each folder the latest mark of all that lies in it. */
export function folderMarks(unread: readonly UnreadPage[], marks: UnreadMarks): UnreadMarks {
  const latest = new Map<string, UnreadPage>();
  for (const page of unread) {
    for (const folder of ancestorFolders(page.path)) {
      const held = latest.get(folder);
      if (!held || Date.parse(page.at) > Date.parse(held.at)) latest.set(folder, page);
    }
  }
  return new Map(Array.from(latest, ([folder, { path }]) => [folder, marks.get(path)!]));
}
