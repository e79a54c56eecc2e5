/*
 * Opens the engine on a folder, starts the services around it one after another and returns them
 * as one workspace. Ends are registered along the way with an ending that the caller owns, and
 * they run in reverse, so where a step is registered decides what may still be used while it
 * stops. Changed secrets are passed on to the connectors, the models and cloud sync. Listing
 * models and opening the personal folder go on in the background, and the handlers for windows are
 * made only when they are asked for.
 */
import { fileURLToPath } from 'node:url';
import { Engine } from '@corvelane/core/engine/engine';
import { unpackedPath } from '@corvelane/core/search/embedding/packaged-paths';
import {
  EMBED_CLOSE_GRACE_MS,
  workerEmbedder,
  type WorkerEmbedder,
} from '@corvelane/core/search/embedding/worker-embedder';
import { watchWorkspace } from '@corvelane/core/watcher/watch-workspace';
import { loadSettings } from '@corvelane/core/workspace/settings';
import type { Ending } from '@corvelane/shared/ending';
import { sweepStaleTempDirs } from '@corvelane/storage/archive/temp-folders';
import { HandlerTable } from './handlers.ts';
import { Models } from './models.ts';
import { OpenedState } from './opened-state.ts';
import { openPersonalFolder } from './personal-folder.ts';
import type { Secrets } from './secrets.ts';
import type { Plugins, Services, StartSettings } from './services.ts';
import type { HandlerFamily, Workspace } from './workspace.ts';

/** How long the preview of an import waits for the person. */
export const IMPORT_PREVIEW_TTL_MS = 10 * 60_000;
/** Every open page is written in this time, also on a slow disk. */
const SAVING_MS = 15_000;

const embedderScript = unpackedPath(fileURLToPath(new URL('./embedder.worker.ts', import.meta.url)));

/**
 * Belongs to the caller. Opening only adds to `ending`, so running it, also after an opening that
 * failed halfway, is left to the caller.
 */
interface Around {
  services: Services;
  families: readonly HandlerFamily[];
  secrets: Secrets;
  plugins: Plugins;
  ending: Ending;
}

/** Opens everything in order. What each step starts is ended in reverse, so it may rely on all that came before. */
export async function openWorkspace(settings: StartSettings, around: Around): Promise<Workspace> {
  const { services, families, secrets, plugins, ending } = around;
  const { workspacePath: root, personalRoot, user, device } = settings;
  // A function and not a value, since the sign-in may change between the start of cloud sync and
  // the opening of the personal folder.
  const person = () => ({ actor: user, device, signIn: secrets.current.cloudSession });

  const embedder = workerEmbedder(embedderScript, settings.embedding);
  // One second longer than the embedder's own grace, which leaves `endThread` time to act when the
  // thread did not stop.
  ending.add('the embedding thread', () => endThread(embedder), EMBED_CLOSE_GRACE_MS + 1_000);
  const opened = await OpenedState.open(root);
  // Registered before the engine and so run after its shutdown, which may still mark pages.
  ending.add('the marks of opened pages', () => opened.flush());

  // Ends after the workspace, whose last writes may be to this folder, though it opens later.
  let personalFolder: Workspace['personalFolder'] = Promise.resolve(null);
  // Reads the variable when the workspace ends, and so finds the promise that is assigned further
  // down. If opening stops before that, it finds null and has nothing to stop.
  ending.add('the personal folder', async () => (await personalFolder)?.stop(), SAVING_MS);

  const engine = await Engine.open(root, {
    userActor: user,
    device,
    embedder,
    opened,
    personalRoot,
    localAddresses: true,
  });
  ending.add('the workspace', () => engine.shutdown(), SAVING_MS);
  // A name of spaces alone is trimmed to nothing, and the display name of the user is taken
  // instead.
  engine.namePerson((await loadSettings(root)).profile.name.trim() || user.displayName);
  const sync = services.createCloudSync(engine, person(), () => secrets.current.deviceName);
  ending.add('cloud sync', () => sync.stop());
  const connectors = services.createConnectors({ settings, secrets, plugins });
  ending.add('the connectors', () => connectors.closeAll());
  const externalAgents = services.createExternalAgents(settings);

  const models = new Models({
    secrets,
    discover: services.discoverModels,
    externalCatalogs: (disabled) => externalAgents.catalogs(disabled),
    onDiscovered: (providerId) => engine.events.emit({ type: 'models.changed', providerId }),
  });
  // Not awaited, so a provider that is slow to answer does not hold up the opening. The catch is
  // needed because nobody else would see the failure.
  const discover = (): void => void models.accessChanged().catch(logged('the models could not be listed'));
  discover();
  secrets.changed.on(({ connectorIds }) => {
    for (const id of connectorIds) void connectors.invalidate(id);
    discover();
    sync.session(secrets.current.cloudSession);
  });
  // Awaited, so that disabled providers and the catalogues of agent programs are taken into
  // account before the workspace is returned.
  await models.settingsChanged(root);

  void sweepStaleTempDirs(IMPORT_PREVIEW_TTL_MS).catch(logged('old downloads could not be removed'));
  const watcher = await watchWorkspace(engine);
  ending.add('the watcher', () => watcher.stop());
  // Before anybody can edit the pages whose links are still to be rewritten.
  await engine.resumeInterruptedMoves().catch(logged('the moves the app quit during could not be finished'));
  ending.add('the agent programs', () => externalAgents.dispose());
  await plugins.start(engine);
  ending.add('the plugins', () => plugins.dispose());
  // Not awaited either. A failure becomes null inside, so this promise can be handed out without a
  // catch.
  personalFolder = openPersonalFolder(services, { root: personalRoot, person, secrets, engine, sync });

  const table = new HandlerTable();
  // Registered last and so ended first, while the services that the handlers use are still
  // running.
  ending.add('what serves the windows', () => table.end(), SAVING_MS);
  const workspace: Workspace = {
    settings,
    secrets,
    engine,
    sync,
    models,
    plugins,
    connectors,
    externalAgents,
    personalFolder,
    handlers: () => table.handlers(families, workspace),
  };
  return workspace;
}

async function endThread(embedder: WorkerEmbedder): Promise<void> {
  if (await embedder.dispose()) return;
  // Its native code may hold up an ordinary exit for as long as it likes.
  console.error('the embedding thread did not stop; ending the engine process the hard way');
  // No code of this process runs after this signal. That is bearable only because the thread was
  // registered first and is therefore ended last, after pages and marks have been written.
  process.kill(process.pid, 'SIGKILL');
}

const logged =
  (what: string) =>
  (error: unknown): void =>
    console.error(what, error);
