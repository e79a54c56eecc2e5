/*
 * Assembles the running application from what the first steps prepared, then starts the engine and
 * shows the window side by side. One Shell object ties everything together, and the parts built
 * from it get the engine's messages, account changes and later launches. The engine and the
 * account call back into that object and the list of parts, so both must be complete before
 * anything arrives. The keychain may still be waiting for the person at that point; its secrets
 * then follow once it opens.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { openKeychain, openOutside, startAgain } from '@corvelane/desktop';
import { ENGINE_EXITED } from '@corvelane/protocol/ipc/engine-notices';
import { ACCOUNT_FILE, accountStorage } from '../account/account-storage.ts';
import { openAccount } from '../account/open-account.ts';
import { openKeptConnectors } from '../connectors/kept-connectors.ts';
import { EngineProcess } from '../engine/engine-process.ts';
import { initMessage } from '../engine/init-message.ts';
import { workerSecrets } from '../engine/worker-secrets.ts';
import { appPointerFile } from '../files/app-pointer.ts';
import { readOrMintDeviceId } from '../files/device-id.ts';
import { providerUrlsFile } from '../files/provider-urls.ts';
import { tellPage } from '../ipc/handle-ipc.ts';
import { shellParts } from '../parts.ts';
import { approvalSecretSource } from '../secrets/approval-secret.ts';
import { keychainCodec } from '../secrets/codec.ts';
import { secretsVault } from '../secrets/vault.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { showMainWindow } from '../window/show-main-window.ts';
import { ensurePersonalRoot } from '../workspace/personal-root.ts';
import { KnownWorkspaces } from '../workspace/known-workspaces.ts';
import { chooseWorkspace } from '../workspace/recent.ts';
import { needsOnboarding } from './app-part.ts';
import { cloudEndpoints } from './cloud-endpoints.ts';
import { personalRoot as personalRootFolder } from './folders.ts';
import { appDisplayName, appVersion, isPackaged } from './identity.ts';
import { relaunchArgs, WORKSPACE_FLAG } from './launch.ts';
import type { ProgramPath } from './remembered-path.ts';
import type { Beginning } from './start.ts';

/** More than the engine takes to end itself. */
const ENGINE_END_MS = 30_000;
/** By then the window shows its first page, and what can wait is in nobody's way. */
const SETTLED_MS = 3_000;
/** Longer than an open keychain takes to answer. */
const KEYCHAIN_MS = 1_000;

/** Builds the shell and shows its window. Lasts until both window and engine have started. */
export async function runShell(beginning: Beginning): Promise<void> {
  const parts: ShellPart[] = [];
  // The parts need the shell and the shell needs the parts, so createShell gets the list while it
  // is empty. Its callbacks look into the list only when they run, which is why it is filled in
  // place below and must not be replaced by another array.
  const shell = await createShell(beginning, parts);
  parts.push(...shellParts(shell));
  // Launches that came in early are handed over during this very call, so the parts have to be in
  // the list by now.
  beginning.onNextLaunch((args) => parts.forEach((part) => part.nextLaunch?.(args)));
  handleSignals(shell);
  await ensurePersonalRoot(shell.personalRoot);
  const { path } = shell.workspace;
  // Without a workspace, or while onboarding is still needed, only the window comes up and the
  // engine is not started here. If either one fails, the failure reaches the caller.
  await Promise.all([
    path && !needsOnboarding(shell) ? shell.engine.start(path) : undefined,
    showMainWindow(shell, parts, beginning.browser),
  ]);
  // The timer is unreferenced, so it does not keep a process alive that is otherwise done.
  setTimeout(() => void renewPath(beginning.programPath, shell.engine), SETTLED_MS).unref();
}

async function renewPath(programPath: ProgramPath, engine: EngineProcess): Promise<void> {
  const path = await programPath.renew();
  // Null means that the PATH the engine started with still counts, so nothing is sent.
  if (path !== null) await engine.postLatest(async () => ({ type: 'path', path }));
}

async function createShell(beginning: Beginning, parts: readonly ShellPart[]): Promise<Shell> {
  const { launch, userData, ending, claim, origin } = beginning;
  const file = (name: string): string => join(userData, name);
  const pointer = appPointerFile(file('app.json'));
  const knownWorkspaces = new KnownWorkspaces(userData, pointer.read());
  // Opening it races against a pause of KEYCHAIN_MS. An answer within that second makes isAsking
  // false, whether or not the keychain opened; if the pause wins, isAsking is true and the opening
  // is taken up again at the end of this function.
  const codec = keychainCodec(openKeychain(appDisplayName(isPackaged)));
  // A locked one asks the person first, who gets the window meanwhile.
  const isAsking = await Promise.race([codec.open().then(() => false), pause(KEYCHAIN_MS, true, { ref: false })]);
  const vault = secretsVault(file('secrets.json'), codec);
  const approvalSecret = approvalSecretSource(file('approval-secret'), codec);
  const endpoints = cloudEndpoints(isPackaged);
  const personalRoot = personalRootFolder();
  // Collected anew at each call, so parts added after this line and secrets changed since are
  // included.
  const secrets = () => workerSecrets(parts.flatMap((part) => part.secrets ?? []));

  // These callbacks use the shell constant declared further down, so none of them may run before
  // that object exists.
  const engine = new EngineProcess({
    script: beginning.engineScript,
    first: beginning.engine,
    // Waits for the PATH first, which on a start with nothing remembered means waiting for the
    // login shell.
    async initMessage(workspace) {
      await beginning.programPath.known;
      return initMessage({
        workspace,
        expected: shell.workspace.isKnown ? 'workspace' : 'folder',
        remembered: knownWorkspaces.remembered(workspace),
        userData,
        personalRoot,
        secrets: await secrets(),
        approvalSecret: approvalSecret(),
        device: readOrMintDeviceId(file('device-id')),
        monitoring: { available: false, sentry: false },
        cloudApi: endpoints.api,
      });
    },
    async onStarted() {
      for (const part of parts) await part.engineStarted?.();
    },
    // Parts are asked in their order, and the first that returns something truthy keeps the
    // message from the rest.
    onMessage: (message) => parts.some((part) => part.engineMessage?.(message)),
    // Once isKnown is true it stays so, and later init messages expect a 'workspace' instead of a
    // 'folder'. The page is told only if there is a window already.
    onUnavailable(notice) {
      // One that could not be opened may not have been made yet.
      shell.workspace.isKnown ||= notice.code === ENGINE_EXITED;
      if (shell.main) tellPage(shell.main.window.wire, 'engine.unavailable', notice);
    },
  });
  ending.add('engine', () => engine.stop(), ENGINE_END_MS);

  const nextArgs = relaunchArgs(launch.args, endpoints.scheme);
  let successor: (() => void) | undefined;
  const quit = async (): Promise<void> => {
    engine.expectEnd();
    await ending.run();
    successor?.();
    process.exit();
  };
  const shell: Shell = {
    userData,
    personalRoot,
    pointer,
    knownWorkspaces,
    engine,
    origin,
    endpoints,
    ending,
    workspace: chooseWorkspace(launch.workspace, pointer),
    providerUrls: providerUrlsFile(file('provider-urls.json')),
    vault,
    connectors: openKeptConnectors(vault, file('connectors.json')),
    main: null,
    launchArgs: launch.args,
    account: openAccount(
      { endpoints, appVersion, storage: accountStorage(file(ACCOUNT_FILE), codec), openBrowser: openOutside },
      (state) => parts.forEach((part) => part.accountChanged?.(state)),
    ),
    pushSecrets: () => engine.postLatest(async () => ({ type: 'secrets', ...(await secrets()) })),
    // The order matters: the account is refreshed before the secrets are pushed, so that they are
    // collected after the refresh. When the keychain stays closed, nothing else happens and the
    // answer is false.
    async openKeychain() {
      const isOpen = await codec.open();
      if (isOpen) {
        vault.keepSession();
        await shell.account.refresh();
        await shell.pushSecrets();
        if (shell.main?.window.open) tellPage(shell.main.window.wire, 'keychain.opened', true);
      }
      return isOpen;
    },
    // Only an explicit false holds the end back; a part without mayEnd, or one that answers
    // undefined, agrees. Once the ending has begun, no further part is asked.
    async mayEnd() {
      for (const part of parts) if (!ending.begun && (await part.mayEnd?.()) === false) return false;
      return true;
    },
    quit,
    // With '--headless --workspace=/a' at this start and '/b' given, the successor gets
    // '--headless --workspace=/b'. Without a workspace it gets '--headless' alone.
    async relaunch(workspace) {
      if (!(await shell.mayEnd())) return;
      successor = () => startAgain([...nextArgs, ...(workspace ? [WORKSPACE_FLAG + workspace] : [])]);
      return quit();
    },
    // Goes round mayEnd and the ending's steps. The claim has to be released before the successor
    // starts, because a launch that cannot get the claim gives up.
    async startOver() {
      engine.kill();
      await claim.release();
      startAgain(nextArgs);
      process.exit();
    },
  };
  // Not awaited, so the window can come up while the person is still being asked.
  if (isAsking) void shell.openKeychain();
  return shell;
}

/** Whoever sends a second signal does not want to wait; the engine then saves by itself. */
function handleSignals({ ending, quit }: Shell): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => (ending.begun ? process.exit() : void quit()));
  }
  // With this listener Node logs such a rejection and carries on, where it would otherwise end the
  // process.
  process.on('unhandledRejection', (error) => console.error('something failed that nobody waited for', error));
}
