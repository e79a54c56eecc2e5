// What stays of an install in the workspace's settings.
import type { Actor } from '@corvelane/protocol';
import { FIRST_RUN_PENDING, type TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type { TemplateManifest, TemplateWrite } from '@corvelane/protocol/model/plugins/templates';
import { declaredScopes } from '@corvelane/protocol/model/pages/artifacts';
import { isGrantable } from './allows.ts';
import type { InstallPlan, Resume } from './install-plan.ts';
import { askValues, substituteAsks } from './placeholders.ts';

export const installerActor = ({ id, name }: Pick<TemplateManifest, 'id' | 'name'>): Actor => ({
  kind: 'system',
  id: `template:${id}`,
  displayName: name,
});

interface Install {
  readonly manifest: TemplateManifest;
  readonly plan: InstallPlan;
  /** Who installs. */
  readonly by: string;
  /** The record of the install that this one takes up again. */
  readonly before: TemplateInstallRecord | undefined;
}

/** `next`: what is being written while the record is kept. */
export function installRecord(
  { manifest, plan, by, before }: Install,
  written: readonly TemplateWrite[],
  isComplete: boolean,
  next?: TemplateWrite,
): TemplateInstallRecord {
  const { id, version, firstRun } = manifest;
  const { settings, preview, writes } = plan;
  const agent = writes.find(({ shown }) => shown.kind === 'agent' && shown.target === firstRun.agent)?.shown;
  return {
    id,
    version,
    folder: settings.destination,
    installedAt: new Date().toISOString(),
    by,
    firstRun: FIRST_RUN_PENDING,
    firstRunAgent: agent?.as ?? firstRun.agent,
    firstRunMessage: substituteAsks(firstRun.message, askValues(manifest, settings)),
    wrote: [...new Set([...(before?.wrote ?? []), ...installedPaths(written)])],
    grants: preview.grants,
    ...(!isComplete && { incomplete: incompleteOf(next ? [...written, next] : written, before?.incomplete) }),
  };
}

const CONTENT_KINDS: ReadonlySet<string> = new Set(['page', 'artifact', 'file']);

const installedPaths = (written: readonly TemplateWrite[]): string[] =>
  written.filter(({ kind, outcome }) => CONTENT_KINDS.has(kind) && outcome !== 'keeps').map(({ target }) => target);

/** The agents and tasks that the next try must not make again. */
function incompleteOf(written: readonly TemplateWrite[], resumed?: Resume): Resume {
  const names = (wanted: 'agent' | 'task'): string[] =>
    written.filter(({ kind, outcome }) => kind === wanted && outcome !== 'keeps').map(({ as, target }) => as ?? target);
  return {
    agents: [...new Set([...(resumed?.agents ?? []), ...names('agent')])],
    tasks: [...new Set([...(resumed?.tasks ?? []), ...names('task')])],
  };
}

type Grants = Readonly<Record<string, readonly string[]>>;

/**
 * The folders that artifacts may use, with those that the new ones ask for. Outside of what the install brought, the
 * person is asked when an artifact first needs a folder.
 */
export function withArtifactGrants(
  grants: Grants,
  plan: InstallPlan,
  written: readonly TemplateWrite[],
): Record<string, string[]> {
  const made = new Set(installedPaths(written));
  const next = Object.fromEntries(Object.entries(grants).map(([path, folders]) => [path, [...folders]]));
  for (const { shown, action } of plan.writes) {
    if (shown.kind !== 'artifact' || action.kind !== 'file' || !made.has(action.path)) continue;
    const asked = declaredScopes(Buffer.from(action.bytes).toString('utf8'));
    const scopes = asked.filter((scope) => isGrantable(scope, plan.ownFolders));
    if (scopes.length > 0) next[action.path] = [...new Set([...(next[action.path] ?? []), ...scopes])];
  }
  return next;
}
