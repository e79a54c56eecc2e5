import { computed, effect, inject, Service, signal } from '@angular/core';
import type { CloudKeyProvider, ProviderKeyMeta } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { logged, turns } from '../../app/engine/connection/reads.ts';

type KeyAnswer = { key: ProviderKeyMeta } | { refused: string };

/** The provider keys that the account holds for runs in the cloud. The window knows only their last letters. */
@Service()
export class CloudKeysService {
  readonly #cloud = inject(BRIDGE).cloud;
  readonly #user = inject(AccountService).user;
  readonly #keys = signal<readonly ProviderKeyMeta[]>([]);
  readonly #begin = turns();

  readonly keys = this.#keys.asReadonly();
  readonly providers = computed(() => this.#keys().map(({ provider }) => provider));

  constructor() {
    const userId = computed(() => this.#user()?.id);
    effect(() => {
      const isNewest = this.#begin();
      this.#keys.set([]);
      if (userId() === undefined) return;
      this.#cloud.providerKeys().then((answer) => {
        if (isNewest() && 'keys' in answer) this.#keys.set(answer.keys);
      }, logged('the keys kept in the account could not be read'));
    });
  }

  keyFor(provider: string): ProviderKeyMeta | null {
    return this.#keys().find((key) => key.provider === provider) ?? null;
  }

  /** Sends the key that this device keeps. */
  async sendDeviceKey(provider: CloudKeyProvider): Promise<KeyAnswer> {
    return this.#take(await this.#cloud.sendProviderKey(provider));
  }

  async set(provider: CloudKeyProvider, key: string): Promise<KeyAnswer> {
    return this.#take(await this.#cloud.setProviderKey(provider, key));
  }

  /** Answers why the key could not be removed, or null. */
  async remove(provider: CloudKeyProvider): Promise<string | null> {
    const answer = await this.#cloud.removeProviderKey(provider);
    if ('refused' in answer) return answer.refused;
    this.#keys.update((keys) => keys.filter((key) => key.provider !== provider));
    return null;
  }

  #take(answer: KeyAnswer): KeyAnswer {
    if ('key' in answer) {
      const { key } = answer;
      this.#keys.update((keys) => [...keys.filter(({ provider }) => provider !== key.provider), key]);
    }
    return answer;
  }
}

const REFUSALS: Readonly<Record<string, (label: string) => string>> = {
  signed_out: () => 'Sign in first.',
  no_device_key: () => 'There is no key on this device to send.',
  provider_key_invalid: (label) => `${label} did not accept that key.`,
  provider_unavailable: (label) => `${label} could not be reached. Try again in a moment.`,
  unreachable: () => 'The server could not be reached. Try again.',
};

export const cloudKeySentence = (code: string, label: string): string =>
  Object.hasOwn(REFUSALS, code) ? REFUSALS[code]!(label) : 'The key could not be saved.';
