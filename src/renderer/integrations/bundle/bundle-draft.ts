import { computed, inject, signal } from '@angular/core';
import type { InstalledBundle } from '@corvelane/shared/bridge/connectors';
import { BRIDGE } from '../../app/bridge.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import {
  saveUserConfig,
  typedUserConfig,
  type UserConfigForm,
  userConfigComplete,
  userConfigDefaults,
  userConfigFormValues,
} from '../../parts/connectors/bundle-settings.ts';

/** The connector that the bundle is for, where there is one already. */
interface Owner {
  id: string;
  /** Secrets that it has. Their fields may stay empty. */
  secretsSet: readonly string[];
}

/** A bundle file that the person chose, and what they set for it, until its program is installed. */
export class BundleDraft {
  readonly #bridge = inject(BRIDGE);
  readonly #owner: () => Owner | null;
  readonly #path = signal<string | null>(null);

  readonly fileName = computed(() => this.#path()?.replace(/^.*[/\\]/, ''));
  readonly picking = signal(false);
  readonly preview = signal<InstalledBundle | null>(null);
  readonly form = signal<UserConfigForm>({});
  /** Why the file cannot be used. */
  readonly error = signal<string | null>(null);
  readonly fields = computed(() => Object.entries(this.preview()?.userConfigSchema ?? {}));
  readonly complete = computed(() => {
    const secretsSet = this.#owner()?.secretsSet ?? [];
    const open = this.fields().filter(([name, { sensitive }]) => !sensitive || !secretsSet.includes(name));
    return this.preview() !== null && userConfigComplete(Object.fromEntries(open), this.form());
  });

  constructor(owner: () => Owner | null = () => null) {
    this.#owner = owner;
  }

  /** Lets the person choose a file, and reads what it asks for. Nothing of it runs. */
  async pick(): Promise<void> {
    this.error.set(null);
    this.picking.set(true);
    try {
      const path = await this.#bridge.pickMcpbFile();
      if (path === null) return;
      this.#path.set(path);
      const id = this.#owner()?.id ?? null;
      const [preview, stored] = await Promise.all([
        this.#bridge.connectorInstallBundle(id, path),
        id === null ? {} : this.#bridge.connectorGetUserConfig(id),
      ]);
      this.preview.set(preview);
      this.form.set({ ...userConfigDefaults(preview.userConfigSchema), ...userConfigFormValues(stored) });
    } catch (error) {
      this.reset();
      this.error.set(errorSentence(error));
    } finally {
      this.picking.set(false);
    }
  }

  /** Installs it with its settings, once the person has allowed its program. Answers how the connector's page names it. */
  async install() {
    const [path, preview] = [this.#path(), this.preview()];
    if (path === null || !preview) throw new Error('Choose a bundle first.');
    const values = this.#values(preview);
    const { id, title, bundle, template } = await this.#bridge.connectorInstallBundle(preview.id, path, values);
    if (!template) throw new Error('Fill in every required field above before you add this bundle.');
    const { command, args = [], env = {}, secrets = [] } = template;
    const { granted } = await this.#bridge.connectorConsent(id, command, args, env);
    if (!granted) throw new Error(`You did not approve running ${title} on this computer, so it cannot connect.`);
    await saveUserConfig(this.#bridge, id, preview.userConfigSchema, values);
    return { id, title, bundle, command, args, env, secrets };
  }

  reset(): void {
    this.#path.set(null);
    this.preview.set(null);
    this.form.set({});
    this.error.set(null);
  }

  /** An empty field for a secret leaves the one that is stored. */
  #values({ userConfigSchema }: InstalledBundle) {
    const values = typedUserConfig(userConfigSchema, this.form());
    return Object.fromEntries(
      Object.entries(values).filter(
        ([name, value]) => !userConfigSchema[name]?.['sensitive'] || String(value).trim() !== '',
      ),
    );
  }
}
