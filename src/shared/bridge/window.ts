import type { EngineNotice } from '@corvelane/protocol';

/** Ends one subscription, and no other. */
export type Unsubscribe = () => void;

/** What the page learns first: where it runs, and whether there is a workspace yet. */
export interface AppState {
  workspacePath: string | null;
  /** The folder was named at the start and not remembered. */
  workspacePinned: boolean;
  needsOnboarding: boolean;
  defaultWorkspacePath: string;
  homeDir: string;
  personalRoot: string;
  /** The page was loaded again after a failure of the window. */
  windowRecovered: boolean;
  userName: string;
  version: string;
  isPackaged: boolean;
  runtime: { desktop: string; browser: string; node: string };
}

export type MenuState = Readonly<Record<string, { enabled: boolean; checked: boolean }>>;

export interface WindowBridge {
  appState(): Promise<AppState>;
  windowReady(): void;
  /** Artifacts and other documents in frames take the colours of the theme for the system's. */
  showFramesIn(colours: 'light' | 'dark'): void;
  reloadWindow(): void;

  /** The port arrives as a message of the window. */
  requestEnginePort(): void;
  onEngineUnavailable(handler: (notice: EngineNotice) => void): Unsubscribe;
  restartEngine(): Promise<{ started: boolean }>;

  onMenuInvoke(handler: (target: string) => void): void;
  sendMenuState(state: MenuState): void;
  nativeEdit(action: 'undo' | 'redo'): void;

  registerSandboxDocument(html: string): Promise<{ ok: true; token: string } | { ok: false; code: string }>;
  revokeSandboxDocument(token: string): Promise<void>;
}
