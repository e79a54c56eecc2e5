import type { SyncFailure, WorkspaceRole } from '@corvelane/protocol';

export interface RecentWorkspace {
  path: string;
  parent: string;
  name: string;
  current: boolean;
  /** The cloud workspace that the folder follows. */
  cloud: { id: string; name: string } | null;
}

export interface CloudWorkspace {
  id: string;
  name: string;
  role: WorkspaceRole;
  /** The folder on this device that follows it. */
  localPath: string | null;
  current: boolean;
}

/** The code is the cloud's own, or says that nobody is signed in. */
export type CloudChangeProblem = { refused: string } | { failed: SyncFailure };

/** Null everywhere: the person chose nothing, or the application starts again. */
export interface WorkspacesBridge {
  openWorkspace(path: string): Promise<{ workspacePath: string } | { error: string }>;
  recentWorkspaces(): Promise<RecentWorkspace[]>;
  /** False: the folder is gone, or must not be a workspace. */
  switchWorkspace(path: string): Promise<boolean>;
  renameWorkspace(
    path: string,
    name: string,
  ): Promise<{ path: string } | { refused: 'failed' | 'unsafe_name' | 'name_taken' } | null>;
  removeWorkspace(path: string): Promise<boolean>;
  revealWorkspace(path: string): Promise<void>;
  moveWorkspace(): Promise<{ error: string } | null>;
  backupWorkspace(): Promise<{ path: string } | { error: string } | null>;
  onboardingComplete(): Promise<void>;
  resetApp(): Promise<void>;

  pickWorkspaceFolder(): Promise<string | null>;
  pickImportSource(): Promise<string | null>;
  pickFolder(title: string, buttonLabel: string): Promise<string | null>;
  pickFolderInsideWorkspace(title: string, buttonLabel: string): Promise<{ path: string } | { error: string } | null>;
}

export interface CloudWorkspacesBridge {
  workspaces(): Promise<CloudWorkspace[]>;
  createWorkspace(name: string): Promise<{ workspaceId: string } | { refused: string }>;
  renameWorkspace(id: string, name: string): Promise<CloudChangeProblem | null>;
  deleteWorkspace(id: string): Promise<CloudChangeProblem | null>;
  openWorkspace(id: string, name: string): Promise<{ path: string } | { error: string } | null>;
}
