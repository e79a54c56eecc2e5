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

export interface ProviderState {
  /** Whether keys can be kept encrypted on this computer. */
  canPersist: boolean;
  profiles: ProviderProfileState[];
}

export interface ProvidersBridge {
  providerState(): Promise<ProviderState>;
  setSecret(
    profileId: string,
    key: string,
  ): Promise<{ configured: boolean; storedIn: 'keychain' | 'session' | 'none' }>;
  setProviderBaseUrl(profileId: string, baseUrl: string): Promise<{ baseUrl: string }>;
}
