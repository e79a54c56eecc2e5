import type {
  Persona,
  Task,
  TemplateIndexEntry,
  TemplateInstallPreview,
  TemplateInstallResult,
  TemplateSchedule,
  TemplateSettings,
  TemplateSource,
  TemplateWrite,
} from '@corvelane/protocol';
import { startHerePath } from '@corvelane/protocol/model/plugins/templates';
import type { CloudWorkItem } from '../../parts/work/cloud-runs.ts';
import { personaById } from '../../ui/agents/agent-identity.ts';
import { defaultTemplateSettings } from '../../parts/templates/template-settings.ts';

/** What is to be installed. A folder on this computer has no entry in the catalogue. */
export interface InstallContext {
  source: TemplateSource;
  entry: TemplateIndexEntry | null;
  /** The folder of an install that stopped half-way, which this one takes up again. */
  resumes?: string | undefined;
}

export function initialInstallSettings({ source, entry, resumes }: InstallContext): TemplateSettings {
  if (entry) {
    const settings = defaultTemplateSettings(entry);
    return resumes === undefined ? settings : { ...settings, destination: resumes };
  }
  const path = source.kind === 'local' ? source.path : '';
  return { destination: path.split(/[/\\]/).findLast(Boolean) ?? '', asks: {} };
}

/** What the cloud could run of an installed template. Its agents and tasks carry the names of their schedules. */
export function schedulesForCloud(
  schedules: readonly TemplateSchedule[],
  { personas, tasks }: { personas: readonly Persona[]; tasks: readonly Pick<Task, 'id' | 'name' | 'agent'>[] },
): CloudWorkItem[] {
  return schedules.flatMap(({ kind, name }): CloudWorkItem[] => {
    if (kind === 'agent') {
      const persona = personas.find((one) => one.name === name);
      return persona ? [{ subject: { kind: 'routine', subjectId: persona.id }, name, persona }] : [];
    }
    const task = tasks.find((one) => one.name === name);
    const persona = personaById(personas, task?.agent ?? '') ?? null;
    return task ? [{ subject: { kind: 'task', subjectId: task.id }, name, persona }] : [];
  });
}

/** The template's first page, unless it was to be written and was not. */
export function startPage(
  { template, writes }: Pick<TemplateInstallPreview, 'template' | 'writes'>,
  { written, error }: Pick<TemplateInstallResult, 'written' | 'error'>,
): string | null {
  const path = startHerePath(template.destination);
  const isStart = ({ kind, target }: TemplateWrite): boolean => kind === 'page' && target === path;
  const planned = writes.find(isStart);
  if (!planned) return null;
  const isMissing = error !== undefined && planned.outcome === 'new' && !written.some(isStart);
  return isMissing ? null : path;
}
