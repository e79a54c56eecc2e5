import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { Engine } from '@corvelane/core/engine/engine';
import { unpackedPath } from '@corvelane/core/search/embedding/packaged-paths';
import {
  EMBED_CLOSE_GRACE_MS,
  workerEmbedder,
  type WorkerEmbedder,
} from '@corvelane/core/search/embedding/worker-embedder';
import { watchWorkspace } from '@corvelane/core/watcher/watch-workspace';
import { appFolder } from '@corvelane/core/workspace/app-folder';
import { loadSettings } from '@corvelane/core/workspace/settings';
import { RpcError, WORKSPACE_MISSING } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import { sweepStaleTempDirs } from '@corvelane/storage/archive/temp-folders';
import { IMPORT_PREVIEW_TTL_MS } from '../services/preview-cache.ts';
import type { Secrets } from '../shell/secrets.ts';
import type { ShellMessages } from '../shell/messages.ts';
import { nameAfter } from './name-after.ts';
import { OpenedState } from './opened-state.ts';
import { startServices, type ServedWorkspace } from './start-services.ts';
import type { Services, StartSettings } from './workspace.ts';

/** Every open page is written in this time, also on a slow disk. */
const SAVING_MS = 15_000;

/** By then the first page is open. */
const FIRST_LOOK_MS = 1000;

const embedderScript = unpackedPath(fileURLToPath(new URL('../embedder.worker.ts', import.meta.url)));

interface Around {
  services: Services;
  shell: ShellMessages;
  secrets: Secrets;
  ending: Ending;
  /** When the services are to start; at once, if it is not given. */
  wanted?: Promise<void>;
}

/** Opens everything in order. What each step starts is ended in reverse, so it may rely on all that came before. */
export async function startWorkspace(
  start: StartSettings,
  { services, shell, secrets, ending, wanted = Promise.resolve() }: Around,
): Promise<ServedWorkspace> {
  const { workspacePath: root, personalRoot, user, device } = start;
  refuseMissing(start);
  // The process may have waited for long until the person chose the folder.
  const readSince = Date.now();
  const person = { ...user };

  const embedder = workerEmbedder(embedderScript, start.embedding);
  ending.add('the embedding thread', () => endThread(embedder), EMBED_CLOSE_GRACE_MS + 1_000);
  const opened = await OpenedState.open(root);
  ending.add('the marks of opened pages', () => opened.flush());
  const engine = await Engine.open(root, {
    userActor: person,
    device,
    embedder,
    opened,
    personalRoot,
    localAddresses: true,
  });
  ending.add('the workspace', () => engine.shutdown(), SAVING_MS);
  // From here on, so that windows see all that changes after they read the folder. Tasks and plugins are to hear of it too.
  const { promise: listening, resolve: listen } = Promise.withResolvers<unknown>();
  const firstLookAfter = Promise.all([listening, pause(FIRST_LOOK_MS, undefined, { ref: false })]);
  const watch = await watchWorkspace(engine, { firstLookAfter, readSince });
  ending.add('the watcher', () => watch.stop());
  nameAfter((await loadSettings(root)).profile, { person, user });
  sweepStaleTempDirs(IMPORT_PREVIEW_TTL_MS).catch((error: unknown) => {
    console.error('old downloads could not be removed', error);
  });
  // Before anybody can edit the pages whose links are still to be rewritten.
  await engine.resumeInterruptedMoves().catch((error: unknown) => {
    console.error('the moves the app quit during could not be finished', error);
  });
  const served = startServices({ start, shell, secrets, engine, person }, services, ending, wanted);
  served.handlers.then(listen, listen);
  return served;
}

function refuseMissing({ workspacePath: root, expected }: StartSettings): void {
  if (!expected || existsSync(expected === 'workspace' ? appFolder(root, '') : root)) return;
  throw new RpcError(`The folder “${basename(root)}” is not where it was.`, WORKSPACE_MISSING);
}

async function endThread(embedder: WorkerEmbedder): Promise<void> {
  if (await embedder.dispose()) return;
  // Its native code may hold up an ordinary exit for as long as it likes.
  console.error('the embedding thread did not stop; ending the engine process the hard way');
  process.kill(process.pid, 'SIGKILL');
}
