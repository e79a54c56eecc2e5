import type { Unsubscribe } from './window.ts';

export interface ProviderProfileState {
  id: string;
  configured: boolean;
  /** Where its key comes from. "session" lasts until the application ends. */
  source: 'env' | 'session' | 'keychain' | 'none';
  envVar?: string;
  baseUrl?: string;
  /** The account provides it. */
  account?: true;
}

interface ProviderState {
  /** Whether keys can be kept encrypted on this computer. */
  canPersist: boolean;
  /** There are keys on this computer, in a keychain that nobody has opened yet. */
  locked: boolean;
  profiles: ProviderProfileState[];
}

export interface ProvidersBridge {
  providerState(): Promise<ProviderState>;
  setSecret(
    profileId: string,
    key: string,
  ): Promise<{ configured: boolean; storedIn: 'keychain' | 'session' | 'none' }>;
  /** Asks the person for the keychain's password, where it wants one. True once it is open. */
  openKeychain(): Promise<boolean>;
  /** The keychain was opened late, so there may be more keys than before. */
  onKeychainOpened(handler: (open: true) => void): Unsubscribe;
  setProviderBaseUrl(profileId: string, baseUrl: string): Promise<{ baseUrl: string }>;
}
