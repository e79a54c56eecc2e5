import type { CloudKeyProvider, PersonalSettings, PersonalSettingsChanges, ProviderKeyMeta } from '@corvelane/protocol';
import type { Unsubscribe } from './window.ts';

export interface AccountUser {
  id: string;
  email: string;
  /** May be empty. */
  name: string;
  role: string;
}

export interface AccountState {
  user: AccountUser | null;
  /** The sign-in last started in the browser did not finish. */
  signInFailed: boolean;
}

export const SIGNED_OUT: Readonly<AccountState> = { user: null, signInFailed: false };

/** The account service did not answer. */
export const ACCOUNT_UNREACHABLE = 'UNREACHABLE';
export const ACCOUNT_UNREACHABLE_SENTENCE = 'Could not reach Corvelane. Check your connection and try again.';

export interface ProfileChange {
  name?: string;
  role?: string;
}

export interface AccountBridge {
  state(): Promise<AccountState>;
  /** Opens the browser; how it went arrives as a state. */
  signIn(): Promise<void>;
  signOut(): Promise<AccountState>;
  updateProfile(change: ProfileChange): Promise<{ saved: true; state: AccountState } | { saved: false; code: string }>;
  manage(): Promise<void>;
  onState(handler: (state: AccountState) => void): Unsubscribe;
}

export interface PersonalFolderBridge {
  open(): Promise<void>;
  importDeclined(): Promise<boolean>;
  declineImport(): Promise<void>;
}

type Refused = { refused: string };

export interface ProviderKeysBridge {
  providerKeys(): Promise<{ keys: ProviderKeyMeta[] } | Refused>;
  setProviderKey(provider: CloudKeyProvider, key: string): Promise<{ key: ProviderKeyMeta } | Refused>;
  /** Sends the key that this device keeps, which the page never sees. */
  sendProviderKey(provider: CloudKeyProvider): Promise<{ key: ProviderKeyMeta } | Refused>;
  removeProviderKey(provider: CloudKeyProvider): Promise<{ removed: true } | Refused>;
}

export type SettingsPull =
  | { kind: 'unavailable' }
  /** The account holds no settings yet. */
  | { kind: 'first' }
  | { kind: 'settings'; revision: number; settings: PersonalSettings };

export interface SettingsSyncBridge {
  changed(changes: PersonalSettingsChanges): void;
  pull(): Promise<SettingsPull>;
}
