import { Component, computed, inject, signal } from '@angular/core';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import type { Answer } from '../../app/engine/contract.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { builtInConnectorNameProblem } from '../../parts/connectors/catalog/connector-catalog.ts';
import { type ConnectorTestOptions, ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DIALOG } from '../../ui/overlays/dialog.ts';
import { Note } from '../../ui/status/note.ts';
import { TABS } from '../../ui/tabs/tabs.ts';
import { BundleDraft } from '../bundle/bundle-draft.ts';
import { BundleForm } from '../bundle/bundle-form.ts';
import { connectorChanges } from '../connector-changes.ts';
import { AddressForm } from './address-form.ts';
import { CustomAddress } from './custom-address.ts';
import { pasteSubmission } from './pasted-config.ts';

/** Adds a server that no catalogue knows. What was begun stays as long as its screen, also while the dialog is closed. */
@Component({
  selector: 'cvl-add-custom',
  imports: [AddressForm, BundleForm, Button, DIALOG, Field, Icon, Note, TABS, TextInput],
  template: `
    <button cvlButton variant="outline" (click)="open.set(true)">
      <cvl-icon name="lucidePlus" size="14" />Add custom server
    </button>
    <ng-template [cvlDialog]="open" size="md" [closeButton]="false" (closed)="open.set(false)">
      <form (submit)="$event.preventDefault(); submit()">
        <h2 cvlDialogTitle>Add custom server</h2>
        <p>Connect any MCP server so your agents can use its tools.</p>
        <div cvlTabs [value]="mode()" (valueChange)="changeMode($event)">
          <div cvlTabList variant="track" class="my-4" aria-label="How to add this server">
            <button cvlTab="url">URL</button>
            <button cvlTab="paste">Paste a config</button>
            <button cvlTab="bundle">Install a bundle</button>
          </div>
          <div cvlTabPanel="url"><cvl-address-form [draft]="address" /></div>
          <div cvlTabPanel="paste">
            <cvl-field label="MCP server config">
              <textarea
                cvlInput
                class="font-mono"
                rows="8"
                spellcheck="false"
                [placeholder]="example"
                [value]="pasted()"
                (input)="pasted.set($any($event.target).value)"
              ></textarea>
              <span class="cvl-hint">
                <code>mcpServers</code> (Claude Desktop, Cursor, Claude Code), <code>context_servers</code> (Zed) or
                <code>servers</code> (VS Code) JSON. Every entry becomes a connector.
              </span>
            </cvl-field>
          </div>
          <div cvlTabPanel="bundle">
            <p class="mb-1 font-medium text-foreground">.mcpb file</p>
            <cvl-bundle-form [draft]="bundle">
              @if (bundleNameProblem(); as problem) {
                <p cvlNote="error">{{ problem }}</p>
              }
            </cvl-bundle-form>
          </div>
        </div>
        @if (error(); as error) {
          <p cvlNote="error" class="mt-4">{{ error }}</p>
        }
        <footer cvlPlainFooter>
          <button cvlButton variant="outline" (click)="open.set(false)">Cancel</button>
          <button cvlButton type="submit" [disabled]="!canSubmit()">
            {{ submitting() ? 'Adding…' : 'Add server' }}
          </button>
        </footer>
      </form>
    </ng-template>
  `,
})
export class AddCustomServerComponent {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #tests = inject(ConnectorTestService);

  protected readonly example = '{ "mcpServers": { "team-notes": { "url": "https://mcp.example.com/mcp" } } }';
  protected readonly open = signal(false);
  protected readonly mode = signal('url');
  protected readonly address = new CustomAddress();
  protected readonly pasted = signal('');
  /** What was pasted and is added already, though perhaps not all of it. */
  readonly #added = signal('');
  protected readonly bundle = new BundleDraft();
  protected readonly submitting = signal(false);
  protected readonly error = signal<string | null>(null);

  protected readonly bundleNameProblem = computed(() => {
    const preview = this.bundle.preview();
    return preview && builtInConnectorNameProblem(preview.title);
  });
  protected readonly canSubmit = computed(() => {
    if (this.submitting()) return false;
    if (this.mode() === 'url') return this.address.complete();
    if (this.mode() === 'bundle') return this.bundle.complete();
    return this.pasted().trim() !== '' && this.pasted() !== this.#added();
  });

  protected changeMode(mode: string): void {
    this.mode.set(mode);
    this.error.set(null);
  }

  protected async submit(): Promise<void> {
    if (!this.canSubmit()) return;
    await attempt({ told: this.error, busy: this.submitting }, async () => {
      const warning = await this.#add();
      if (warning) return this.error.set(warning);
      this.#reset();
      this.open.set(false);
    });
  }

  /** Answers what the person must still know, if anything. */
  async #add(): Promise<string | null> {
    if (this.mode() === 'paste') return this.#addPasted();
    if (this.mode() === 'bundle') await this.#addBundle();
    else this.#test((await this.#changes.createConnector(this.address.request())).ids);
    return null;
  }

  async #addPasted(): Promise<string | null> {
    const { config, warning } = pasteSubmission(this.pasted());
    if (config === null) return warning;
    const created = await this.#changes.createConnector({ pastedConfig: config });
    if (created.ids.length) this.#added.set(this.pasted());
    await this.#keepSecrets(created);
    // Several programs at once would ask several questions. Each asks when it is first tested on its page.
    this.#test(created.ids, { consent: 'skip' });
    if (!created.ids.length && !created.failed) return warning ?? 'No server in this config is switched on.';
    const failed = created.failed && `Could not be read: ${created.failed.join(', ')}. The others were added.`;
    return [warning, failed].filter(Boolean).join(' ') || null;
  }

  async #keepSecrets({ extractedSecrets = {} }: Answer<'connector.create'>): Promise<void> {
    const secrets = Object.entries(extractedSecrets);
    if (secrets.length) await this.#engine.refreshConnectors();
    for (const [key, value] of secrets) {
      const colon = key.indexOf(':');
      const id = key.slice(0, colon);
      const url = this.#engine.connectors().find(({ connector }) => connector?.id === id)?.connector?.url;
      // oxlint-disable-next-line no-await-in-loop -- the first that cannot be kept is told
      const { error } = await this.#bridge.connectorSetSecret(id, key.slice(colon + 1), value, url);
      if (error) throw new Error(`${error} The server was added: enter its key on its page.`);
    }
  }

  async #addBundle(): Promise<void> {
    const problem = this.bundleNameProblem();
    if (problem) throw new Error(problem);
    const { title: name, bundle: meta, ...program } = await this.bundle.install();
    await this.#changes.createConnector({ bundle: { ...program, name, meta } });
    this.#test([program.id]);
  }

  #test(ids: readonly string[], options?: ConnectorTestOptions): void {
    for (const id of ids) inBackground('Testing a new connector', this.#tests.afterConnected(id, options));
  }

  #reset(): void {
    this.mode.set('url');
    this.address.reset();
    this.pasted.set('');
    this.#added.set('');
    this.bundle.reset();
  }
}
