// Turns a bundle and the person's answers into the writes of an install. Nothing is written here.
import { isSafeFileName, RpcError, TEMPLATE_SETTINGS_INVALID } from '@corvelane/protocol';
import type { TemplateManifest, TemplateSettings } from '@corvelane/protocol/model/plugins/templates';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { firstRunAllows } from './allows.ts';
import type { InstallPlan, Planning, Resume } from './install-plan.ts';
import { askValues } from './placeholders.ts';
import { planConnectors, planContents, planFolders, planSkills } from './plan-files.ts';
import { planAgents, planTasks } from './plan-work.ts';
import type { Bundle } from './read-bundle.ts';
import type { WorkspaceView } from './workspace-view.ts';

/**
 * Settles the destination first, then runs the planners one after another on one shared
 * `planning`, which they read from and add to.
 */
export async function planInstall(
  bundle: Bundle,
  asked: TemplateSettings,
  view: WorkspaceView,
  resume?: Resume,
): Promise<InstallPlan> {
  const { manifest } = bundle;
  // Comes before the view is asked anything, so refused answers cost no lookup.
  const refusal = settingsRefusal(manifest, asked);
  if (refusal !== undefined) throw new RpcError(refusal, TEMPLATE_SETTINGS_INVALID);
  // The located path replaces the typed one in the settings, the prefix and the preview, so they
  // cannot disagree. Without a destination nothing is looked up and the prefix stays empty.
  const destination = asked.destination && (await view.locate(asked.destination)).path;
  const settings = { ...asked, destination };
  const planning: Planning = {
    bundle,
    view,
    resume,
    values: askValues(manifest, settings),
    prefix: destination && `${destination}/`,
    allows: [],
    schedules: [],
  };

  // Do not run these side by side. Several push onto `planning.allows`, and later ones need
  // earlier results: agents take the connector ids, tasks take the agents' installed names.
  const skills = await planSkills(planning);
  const connectors = await planConnectors(planning);
  const folders = await planFolders(planning, destination);
  // A folder that was there before is not the install's own; the destination is counted either
  // way.
  const brought = folders.filter(({ shown }) => shown.outcome === 'new').map(({ shown }) => shown.target);
  const ownFolders = destination ? [destination, ...brought] : brought;
  const contents = await planContents(planning, ownFolders);
  const agents = await planAgents(planning, connectors.ids);
  const tasks = await planTasks(planning, agents.names);
  // runInstall goes through this from front to back. A task looks up its agent by name when it is
  // made, so agents must stay ahead of tasks.
  const writes = [skills, connectors.writes, folders, contents, agents.writes, tasks].flat();
  const { id, name, version, needs } = manifest;
  return {
    writes,
    settings,
    ownFolders,
    preview: {
      template: { id, name, version, destination },
      writes: writes.map(({ shown }) => shown),
      schedules: planning.schedules,
      needs,
      grants: agents.grants,
      allows: [firstRunAllows(agents.names.get(manifest.firstRun.agent)!), ...planning.allows],
    },
  };
}

/** What is wrong with the person's answers, in one sentence. */
function settingsRefusal(manifest: TemplateManifest, { destination, asks }: TemplateSettings): string | undefined {
  // Only the first problem is told. An empty destination passes the two checks below, so a
  // template that needs a folder has to be caught here.
  if (manifest.destination === 'folder' && !destination) return 'destination needs a folder name.';
  if (/['"`]/.test(destination)) return 'destination cannot contain quotes.';
  if (destination && !isSafeFileName(destination)) return 'destination must be one folder name, not a path.';
  for (const { key, kind } of manifest.asks) {
    // A question left unanswered is no reason to refuse; only an answer of the wrong shape is. For
    // a list, "red" is refused and ["red"] passes.
    const answer = ownEntry(asks, key);
    if (answer === undefined) continue;
    if (kind === 'list' && !Array.isArray(answer)) return `asks.${key} must be a list.`;
    if (kind !== 'list' && typeof answer !== 'string') return `asks.${key} must be text.`;
  }
  return undefined;
}
