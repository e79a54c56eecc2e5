import type { TemplateSchedule, TemplateWrite, TemplateWriteKind } from '@corvelane/protocol';

/** The key under which an install hears whether a schedule is on. */
export const scheduleSwitchKey = ({ kind, name }: Pick<TemplateSchedule, 'kind' | 'name'>): string => `${kind}:${name}`;

const KINDS: Readonly<Record<TemplateWriteKind, readonly [label: string, icon: string]>> = {
  skill: ['Skills', 'lucideSparkles'],
  connector: ['Integrations', 'lucideBlocks'],
  folder: ['Folders', 'lucideFolder'],
  page: ['Pages', 'lucideFileText'],
  file: ['Files', 'lucideFile'],
  artifact: ['Artifacts', 'lucideAppWindow'],
  taskTemplate: ['Task templates', 'lucideClipboard'],
  task: ['Tasks', 'lucideListTodo'],
  agent: ['Agents', 'lucideUsers'],
};

interface WriteGroup {
  kind: TemplateWriteKind;
  label: string;
  icon: string;
  writes: TemplateWrite[];
}

/** The writes by their kind, in the order in which each kind comes first. */
export function writeGroups(writes: readonly TemplateWrite[]): WriteGroup[] {
  const kinds = [...new Set(writes.map(({ kind }) => kind))];
  return kinds.map((kind) => {
    const [label, icon] = KINDS[kind];
    return { kind, label, icon, writes: writes.filter((write) => write.kind === kind) };
  });
}
