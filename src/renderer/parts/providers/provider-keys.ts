import { inject, Service, signal } from '@angular/core';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';

interface KeyProvider {
  id: string;
  label: string;
  /** At the beginning of a sentence about its key. */
  article: string;
  blurb: string;
  /** How its keys begin. */
  keyHint: string;
}

/** The model providers that a person may have a key of, besides an endpoint of their own. */
export const KEY_PROVIDERS: readonly KeyProvider[] = [
  { id: 'anthropic', label: 'Anthropic', article: 'An Anthropic', blurb: 'Claude models', keyHint: 'sk-ant-…' },
  { id: 'openai', label: 'OpenAI', article: 'An OpenAI', blurb: 'GPT models', keyHint: 'sk-…' },
  { id: 'google', label: 'Google', article: 'A Google', blurb: 'Gemini models', keyHint: 'AIza…' },
  { id: 'mistral', label: 'Mistral', article: 'A Mistral', blurb: 'Mistral models', keyHint: '' },
];

const FAILING = 'failing-providers';

/** Keeps, forgets and tries the person's keys. Each operation answers the sentence that tells how it went. */
@Service()
export class ProviderKeys {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);

  readonly #failing = signal<readonly string[]>(JSON.parse(localStorage.getItem(FAILING) ?? '[]') as string[]);
  /** Providers that did not answer when they were last tried. */
  readonly failing = this.#failing.asReadonly();

  async save(profileId: string, key: string): Promise<string> {
    const { storedIn } = await this.#bridge.setSecret(profileId, key.trim());
    return storedIn === 'keychain'
      ? 'Saved to the system keychain.'
      : 'Saved for this session only, because this computer offers no keychain encryption.';
  }

  async remove(profileId: string): Promise<string> {
    await this.#bridge.setSecret(profileId, '');
    this.#remember(profileId, true);
    return 'Key removed.';
  }

  async test(profileId: string): Promise<{ ok: boolean; isRefused: boolean; text: string }> {
    const { ok, modelRef, errorKind, message } = await this.#engine.testProvider(profileId);
    this.#remember(profileId, ok);
    const isRefused = errorKind === 'auth_expired' || errorKind === 'auth_missing';
    return { ok, isRefused, text: ok ? `Answered with ${modelRef}.` : message };
  }

  #remember(profileId: string, works: boolean): void {
    const others = this.#failing().filter((id) => id !== profileId);
    this.#failing.set(works ? others : [...others, profileId]);
    localStorage.setItem(FAILING, JSON.stringify(this.#failing()));
  }
}
