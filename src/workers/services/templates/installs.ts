/*
 * Takes a template from its source to a running agent in one workspace. A preview reads the
 * bundle, keeps the prepared plan in memory and hands out an id; install spends that id, carries
 * out the plan and updates the install record in the settings as it goes. That record links the
 * steps: it counts as unfinished until the writes have succeeded, and the first run is started
 * from it, either at once or later when a model is there. Preview and install share one cache, so
 * both must come from the same installsOf call.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { loadConnectors } from '@corvelane/agents/connectors/definitions/load';
import { assertFolder } from '@corvelane/core/engine/folder-there';
import { TemplateCatalog } from '@corvelane/core/templates/catalog';
import { installerActor, installRecord, withArtifactGrants } from '@corvelane/core/templates/install-record';
import { prepareInstall, type PreparedInstall } from '@corvelane/core/templates/prepare-install';
import { runInstall } from '@corvelane/core/templates/run-install';
import { locatorIn, type WorkspaceView } from '@corvelane/core/templates/workspace-view';
import { loadSettings, updateSettings } from '@corvelane/core/workspace/settings';
import { isTemplate } from '@corvelane/orchestration/tasks/task-pages';
import { AI_NOT_CONNECTED, PREVIEW_EXPIRED, RpcError, TEMPLATE_NOT_INSTALLED } from '@corvelane/protocol';
import { connectorConnected } from '@corvelane/protocol/model/connectors/connectors';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import {
  startHerePath,
  type TemplateInstallPreview,
  type TemplateInstallResult,
  type TemplateSettings,
  type TemplateSource,
} from '@corvelane/protocol/model/plugins/templates';
import { ownEntry } from '@corvelane/protocol/util/schema';
import { Mutex, reasonOf, removeTempDir } from '@corvelane/storage';
import type { Workspace } from '../../workspace/workspace.ts';
import { shellSecrets } from '../connectors/shell-secrets.ts';
import { IMPORT_PREVIEW_TTL_MS, PreviewCache } from '../preview-cache.ts';
import { allSkills } from '../skills/all-skills.ts';
import { startFirstRun } from './first-run.ts';
import { keepRecord } from './keep-record.ts';

const NO_AI = 'AI is not connected yet. Add a provider key in Settings, then start the first run.';

/** How templates are looked at and installed in one workspace. */
export function installsOf(workspace: Workspace) {
  const { engine, client, start, models } = workspace;
  const catalog = new TemplateCatalog({ api: start.cloudApi, folder: start.templatesCacheDir });
  const previews = new PreviewCache<PreparedInstall>(IMPORT_PREVIEW_TTL_MS);
  const turns = new Mutex();
  const hasAi = (): boolean => models.registry.catalogs().length > 0;
  const recordsNow = async () => (await loadSettings(engine.root)).templates;

  async function preview(source: TemplateSource, settings: TemplateSettings): Promise<TemplateInstallPreview> {
    const isLocal = source.kind === 'local';
    if (isLocal && !isAbsolute(source.path)) throw new Error('A local: source needs an absolute path.');
    const folder = isLocal ? source.path : await catalog.fetchBundle(source.id);
    try {
      const expected = isLocal ? undefined : source.id;
      const view = viewOf(workspace);
      const prepared = await prepareInstall(folder, { settings, view, records: await recordsNow(), expected });
      const previewId = randomUUID();
      previews.put(previewId, prepared);
      const { needs, ...shown } = prepared.plan.preview;
      return { previewId, ...shown, needs: await unmetNeeds(workspace, needs) };
    } finally {
      // A fetched bundle is a temporary copy and goes even when preparing fails; a local folder
      // belongs to the person and stays. Install therefore has to work from the prepared plan, not
      // from the bundle.
      if (!isLocal) await removeTempDir(folder);
    }
  }

  async function install(previewId: string, switches: Record<string, boolean>): Promise<TemplateInstallResult> {
    // Taking the preview uses it up, so a second install with the same id is answered as expired.
    const prepared = previews.take(previewId);
    if (!prepared) throw new RpcError('That preview has expired. Open the template again.', PREVIEW_EXPIRED);
    // Installs take turns, since each one looks at the workspace and changes pages and settings
    // that another could be changing too.
    return turns.run(() => installPrepared(prepared, switches));
  }

  async function installPrepared(
    prepared: PreparedInstall,
    switches: Record<string, boolean>,
  ): Promise<TemplateInstallResult> {
    assertFolder(engine);
    const { plan, manifest } = prepared;
    const install = { ...prepared, by: installerId(workspace) };
    const { written, error } = await runInstall(plan, {
      client,
      view: viewOf(workspace),
      switches,
      actor: installerActor(manifest),
      async beforeWrite(done, next) {
        // Stored before each write, with what is done and what comes next, so an install that is
        // cut off leaves a trace to go on from. It goes straight to the settings; the change event
        // and the cloud wait for keepRecord at the end.
        const record = installRecord(install, done, false, next);
        await updateSettings(engine.root, { templates: { [record.id]: record } });
      },
    });
    // Before the record says that all is done: afterwards nobody would come back to it.
    const waitsForAi = error === undefined && !hasAi();
    if (waitsForAi) {
      // The notice is an extra: if the page can't be changed, the install still counts as done.
      await tellStartHereToWait(prepared, written).catch((failure: unknown) => {
        console.error('Start here could not be told the first run waits', failure);
      });
    }
    const record = installRecord(install, written, error === undefined);
    try {
      // Grants go into the same settings change as the record, so the two are stored together.
      await keepRecord(workspace, record, (grants) => withArtifactGrants(grants, plan, written));
    } catch (failure) {
      console.error('the template install could not be recorded', failure);
      // When both went wrong, the install's own error is the one reported.
      return { written, error: error ?? reasonOf(failure) };
    }
    if (error !== undefined) return { written, error };
    return { written, ...(waitsForAi ? { firstRun: record.firstRun } : await begin(record)) };
  }

  async function begin(record: TemplateInstallRecord): Promise<Omit<TemplateInstallResult, 'written'>> {
    let firstRun: string;
    try {
      // The pages are in place by now, so a failed start is returned as a result and not thrown.
      // The record keeps its earlier firstRun, and startFirstRun can be called for it later.
      firstRun = await startFirstRun(workspace, record);
    } catch (failure) {
      console.error('the first run of the template could not start', failure);
      return { error: `The first run did not start: ${reasonOf(failure)}`, firstRunFailed: true };
    }
    try {
      // The thread id takes the place of the earlier firstRun. If storing it fails, the run goes
      // on and its id is still returned, next to the error.
      await keepRecord(workspace, { ...record, firstRun });
      return { firstRun };
    } catch (failure) {
      console.error('the first run of the template could not be recorded', failure);
      return { firstRun, error: reasonOf(failure) };
    }
  }

  /** The page that people read first says why nothing happens yet. */
  async function tellStartHereToWait(
    { plan, manifest, before }: PreparedInstall,
    written: TemplateInstallResult['written'],
  ): Promise<void> {
    const path = startHerePath(plan.settings.destination);
    // An install that was cut short may have written it; then it still has the template's own text.
    const isOurs = before !== undefined || written.some(({ target, outcome }) => target === path && outcome === 'new');
    const action = plan.writes.find(({ shown }) => shown.target === path)?.action;
    if (!isOurs || action?.kind !== 'file') return;
    // Taken from the plan, not from disk, so basedOn below names the text that the template itself
    // brought. Only blank space at the end goes: a page that ends in three line breaks still gets
    // exactly one empty line before the notice.
    const text = Buffer.from(action.bytes).toString('utf8');
    const waiting = `Your agents are installed and will start once AI is connected in Settings. Then open Templates, choose ${manifest.name} and press Start the first run.`;
    await client['file.write']({
      path,
      content: `${text.trimEnd()}\n\n${waiting}\n`,
      actor: installerActor(manifest),
      basedOn: text,
    });
  }

  return {
    catalog,
    preview,
    install,
    async startFirstRun(id: string): Promise<{ threadId: string }> {
      // Checked before the record is read, so without a model the person hears that first, whether
      // or not the template is installed.
      if (!hasAi()) throw new RpcError(NO_AI, AI_NOT_CONNECTED);
      const record = ownEntry(await recordsNow(), id);
      if (!record) throw new RpcError(`The template ${id} is not installed here.`, TEMPLATE_NOT_INSTALLED);
      const threadId = await startFirstRun(workspace, record);
      // The run has already begun, so a failure to record it is only logged and the caller still
      // gets the thread.
      await keepRecord(workspace, { ...record, firstRun: threadId }).catch((failure: unknown) => {
        console.error('the first run of the template could not be recorded', failure);
      });
      return { threadId };
    },
  };
}

function viewOf(workspace: Workspace): WorkspaceView {
  const { engine, client, orchestrator, tasks } = workspace;
  return {
    locate: locatorIn(engine.files),
    exists: (path) => engine.files.exists(path),
    personaNames: async () => (await orchestrator.personas()).map(({ name }) => name),
    tasks: async () => (await tasks.scheduler.tasks()).filter((task) => !isTemplate(task)),
    skillKeys: async () => (await allSkills(workspace)).map(({ key }) => key),
    connectors: () => loadConnectors(client),
  };
}

/**
 * The signed-in cloud user if there is one, else the person of this workspace.
 */
const installerId = ({ secrets, person }: Workspace): string => secrets.current.cloudSession?.userId ?? person.id;

/** Of the catalog's connectors that a template needs, those that are not connected on this device. */
async function unmetNeeds({ client, secrets }: Workspace, needs: readonly string[]): Promise<string[]> {
  if (needs.length === 0) return [];
  const held = shellSecrets(secrets);
  // Gathers the catalog ids of connected connectors, since needs are compared with those and not
  // with the connectors' own ids. With needs wiki and desk and only wiki connected, desk is left.
  const connected = (await loadConnectors(client)).flatMap(({ connector }) => {
    if (!connector) return [];
    const { id } = connector;
    const isConnected = connectorConnected(connector, {
      hasToken: held.accessToken(id) !== undefined,
      hasSecret: (name) => held.get(id, name) !== undefined,
      signedIn: held.signedIn(id),
    });
    return isConnected ? [connector.catalog] : [];
  });
  return needs.filter((need) => !connected.includes(need));
}
