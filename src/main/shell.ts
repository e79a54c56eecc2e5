import type { AppWindow, BrowserHost, Origin, Wire } from '@corvelane/desktop';
import type { Ending } from '@corvelane/shared/ending';
import type { AccountState } from '@corvelane/shared/bridge/account';
import type { ShellAccount } from './account/open-account.ts';
import type { KeptConnectors } from './connectors/kept-connectors.ts';
import type { EngineProcess } from './engine/engine-process.ts';
import type { SecretSource } from './engine/worker-secrets.ts';
import type { AppPointerFile } from './files/app-pointer.ts';
import type { ProviderUrlsFile } from './files/provider-urls.ts';
import type { SecretsVault } from './secrets/vault.ts';
import type { CloudEndpoints } from './start/cloud-endpoints.ts';
import type { WindowRecovery } from './window/recovery.ts';
import type { KnownWorkspaces } from './workspace/known-workspaces.ts';
import type { OpenWorkspace } from './workspace/recent.ts';

export interface MainWindow {
  readonly browser: BrowserHost;
  readonly window: AppWindow;
  readonly recovery: WindowRecovery;
}

/** What the parts of the shell share for one run. */
export interface Shell {
  /** The folder of the application's own files for this person and device. */
  readonly userData: string;
  readonly personalRoot: string;
  readonly workspace: OpenWorkspace;
  readonly pointer: AppPointerFile;
  readonly knownWorkspaces: KnownWorkspaces;
  readonly providerUrls: ProviderUrlsFile;
  readonly vault: SecretsVault;
  readonly connectors: KeptConnectors;
  readonly engine: EngineProcess;
  /** Serves the window's pages, and the addresses of our own schemes. */
  readonly origin: Origin;
  readonly endpoints: CloudEndpoints;
  readonly ending: Ending;
  /** With which this run was started. */
  readonly launchArgs: readonly string[];
  /** It opens while the engine starts. */
  main: MainWindow | null;
  /** Who is signed in, and what the account holds. */
  readonly account: ShellAccount;
  /** After anything has changed that the engine gets in its secrets. */
  readonly pushSecrets: () => Promise<void>;
  /** Asks the person's keychain for what is kept there, if it was not opened yet. True once it is open. */
  readonly openKeychain: () => Promise<boolean>;
  /** Whether something would be lost that the person wants to stay for. */
  readonly mayEnd: () => Promise<boolean>;
  /** Ends this run with all saved, as every way out does. */
  readonly quit: () => Promise<void>;
  /** Does so and then starts the next with the given workspace or the remembered one. */
  readonly relaunch: (workspace?: string) => Promise<void>;
  /** Starts the next run at once, with nothing saved any more. */
  readonly startOver: () => Promise<void>;
}

/** One concern of the shell, and what it adds to the life of the whole. */
export interface ShellPart {
  /** Registers its channels. Called once, before the window shows its first page. */
  channels?(wire: Wire): void;
  /** What it keeps for the engine. */
  secrets?: SecretSource;
  /** A fresh engine has its first message and takes further ones. */
  engineStarted?(): Promise<void> | void;
  /** Answers whether the engine's message was for it. */
  engineMessage?(message: unknown): boolean;
  /** Somebody has signed in or out, or the account has told the state that holds anyway. */
  accountChanged?(state: AccountState): void;
  /** Asks the person before something is lost for good. */
  mayEnd?(): Promise<boolean>;
  /** The application was started again, with these arguments. */
  nextLaunch?(args: readonly string[]): void;
}
