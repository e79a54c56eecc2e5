import { AsyncEntry } from '@napi-rs/keyring';

/** Secrets in the system's own keychain, which only the person's login opens. */
export interface Keychain {
  /** False where there is none. Nothing stands in for it: everything else then fails. */
  available(): Promise<boolean>;
  read(name: string): Promise<string | null>;
  write(name: string, value: string): Promise<void>;
  forget(name: string): Promise<void>;
}

export function openKeychain(service: string): Keychain {
  async function use<T>(name: string, act: (entry: AsyncEntry) => Promise<T>): Promise<T> {
    try {
      // Left to choose, the library would fall back to the kernel's memory, which a restart empties.
      return await act(new AsyncEntry(service, name, { linux: { store: 'secret-service' } }));
    } catch (error) {
      throw new Error('The keychain of this computer cannot be used.', { cause: error });
    }
  }
  const read = (name: string): Promise<string | null> => use(name, (entry) => entry.getPassword());
  return {
    available: () =>
      read('probe').then(
        () => true,
        () => false,
      ),
    read,
    write: (name, value) => use(name, (entry) => entry.setPassword(value)),
    async forget(name) {
      await use(name, (entry) => entry.deletePassword());
    },
  };
}
