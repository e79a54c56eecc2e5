/*
 * Types what the page can ask of the shell about this computer: files, updates, resources,
 * diagnostics and consent to telemetry. Nearly all of it answers by promise; pathForFile answers
 * at once and is the one method without a route in channels.ts.
 */
import type { Unsubscribe } from './window.ts';

export interface LinkMeta {
  title: string | null;
  description: string | null;
  image: string | null;
  siteName: string | null;
}

export type UpdateState =
  | { status: 'idle' }
  | { status: 'available' }
  | { status: 'ready'; version: string }
  | { status: 'error'; message: string };

/**
 * The answer to one check, apart from the lasting UpdateState. Here the version comes with
 * "available", there with "ready", so the two cannot stand in for each other.
 */
type UpdateCheck =
  | { status: 'up-to-date' }
  | { status: 'available'; version: string }
  | { status: 'downloaded' }
  | { status: 'error'; message: string }
  | { status: 'disabled' };

export interface MachineResources {
  /**
   * A reader has to handle a load1 of null.
   */
  host: { cores: number; totalBytes: number; usedBytes: number; load1: number | null };
  processes: { pid: number; name: string; kind: 'engine' | 'app' | 'helper'; cpu: number; memoryBytes: number }[];
}

export interface TelemetryConsent {
  /**
   * A literal type, so a record with another version number does not fit.
   */
  version: 2;
  crashReports: boolean;
  analytics: boolean;
  installId: string;
}

/** Files, programs and figures of this computer. */
export interface SystemBridge {
  /** Empty for a file that does not come from disk. */
  pathForFile(file: File): string;
  revealInFinder(relativePath: string): Promise<boolean>;
  openFileExternally(relativePath: string): Promise<boolean>;
  revealAttachmentInFolder(url: string): Promise<boolean>;
  saveFileCopy(relativePath: string, suggestedName: string): Promise<string | null>;
  fetchLinkMeta(url: string): Promise<LinkMeta | null>;

  checkForUpdates(): Promise<UpdateCheck>;
  updateState(): Promise<UpdateState>;
  installUpdate(): Promise<void>;
  onUpdateState(handler: (state: UpdateState) => void): Unsubscribe;

  machineResources(): Promise<MachineResources>;
  openLogsFolder(): Promise<void>;
  copyDiagnostics(): Promise<void>;
  exportDiagnostics(): Promise<string | null>;
  reportProblem(): Promise<void>;
}

export interface TelemetryBridge {
  get(): Promise<TelemetryConsent>;
  /**
   * The page sends only its two choices and gets back the whole record, with the version and
   * installId that it cannot set.
   */
  set(next: Pick<TelemetryConsent, 'crashReports' | 'analytics'>): Promise<TelemetryConsent>;
}
