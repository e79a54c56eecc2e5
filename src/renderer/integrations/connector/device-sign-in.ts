import { Component, DestroyRef, inject, input, signal } from '@angular/core';
import type { Connector } from '@corvelane/protocol';
import { WebAddress } from '@corvelane/protocol/model/connectors/connectors';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { CopyButton } from '../../ui/controls/copy-button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Note } from '../../ui/status/note.ts';
import { connectorChanges } from '../connector-changes.ts';

export const DEVICE_SIGN_IN_POLL_MS = 3000;
export const DEVICE_SIGN_IN_TIMEOUT_MS = 15 * 60_000;

/** For servers that sign the person in through tools of their own: a code, to be entered on a page of the service. */
@Component({
  selector: 'cvl-device-sign-in',
  imports: [Button, CopyButton, Icon, Note],
  host: { class: 'grid justify-items-start gap-3 border-t border-(--cvl-line) pt-4' },
  template: `
    @if (userCode(); as code) {
      <p>Open the sign-in page and enter this code.</p>
      <div class="flex items-center gap-3">
        <code class="cvl-device-code">{{ code }}</code>
        <button cvlButton variant="outline" size="sm" [cvlCopyButton]="code" #copy="cvlCopyButton">
          <cvl-icon [name]="copy.copied() ? 'lucideCheck' : 'lucideCopy'" size="12" />
          {{ copy.copied() ? 'Copied' : 'Copy' }}
        </button>
      </div>
    }
    @if (verificationUrl(); as url) {
      <a cvlButton target="_blank" rel="noopener" [href]="url">
        Open the sign-in page<cvl-icon name="lucideArrowUpRight" size="14" />
      </a>
    } @else if (message(); as message) {
      <p>{{ message }}</p>
    }
    @if (error(); as error) {
      <p cvlNote="error" class="w-full">{{ error }}</p>
    }
    @if (signingIn()) {
      <p class="cvl-meta flex items-center gap-2" role="status">
        <i class="cvl-spinner"></i>
        {{ userCode() ? 'Waiting for you to finish signing in…' : 'Starting the sign-in…' }}
      </p>
    } @else {
      <button cvlButton [variant]="verificationUrl() ? 'outline' : 'default'" (click)="signIn()">
        {{ userCode() ? 'Start again' : 'Sign in with ' + connector().name }}
      </button>
    }
  `,
})
export class DeviceSignIn {
  readonly connector = input.required<Connector>();

  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #tests = inject(ConnectorTestService);
  readonly #toast = inject(ToastService);
  readonly #lifetime = inject(DestroyRef);
  protected readonly signingIn = signal(false);
  protected readonly verificationUrl = signal<string | null>(null);
  protected readonly userCode = signal<string | null>(null);
  protected readonly message = signal<string | null>(null);
  protected readonly error = signal<string | null>(null);

  protected async signIn(): Promise<void> {
    this.message.set(null);
    await attempt({ told: this.error, busy: this.signingIn }, async () =>
      this.error.set(await this.#signIn(this.connector())),
    );
  }

  /** Answers why nobody is signed in now, or null. */
  async #signIn(connector: Connector): Promise<string | null> {
    if (!(await this.#tests.mayStart(connector)))
      return `You did not approve running ${connector.name} on this computer, so it cannot connect.`;
    const started = await this.#changes.connectorSignIn(connector.id, 'start');
    if (started.status === 'failed') return started.message ?? 'The sign-in could not be started.';
    if (started.status === 'signed-in') return this.#done(connector);
    // The address comes from the server, and nothing but a web page shall open.
    this.verificationUrl.set(WebAddress.safeParse(started.verificationUrl).data ?? null);
    this.userCode.set(started.userCode ?? null);
    this.message.set(started.message ?? null);
    return this.#untilSignedIn(connector);
  }

  async #untilSignedIn(connector: Connector): Promise<string | null> {
    const deadline = Date.now() + DEVICE_SIGN_IN_TIMEOUT_MS;
    while (Date.now() < deadline) {
      // oxlint-disable-next-line no-await-in-loop -- asks again and again
      await new Promise((resolve) => setTimeout(resolve, DEVICE_SIGN_IN_POLL_MS));
      if (this.#lifetime.destroyed) return null;
      // oxlint-disable-next-line no-await-in-loop
      const check = await this.#changes.connectorSignIn(connector.id, 'check');
      if (check.status === 'signed-in') return this.#done(connector);
      if (check.status === 'failed') return check.message ?? 'The sign-in did not complete.';
    }
    return 'The sign-in timed out. Start it again to get a new code.';
  }

  async #done({ id, name }: Connector): Promise<string | null> {
    const { error } = await this.#bridge.connectorSetSignedIn(id, true);
    if (error) return error;
    this.verificationUrl.set(null);
    this.userCode.set(null);
    this.message.set(null);
    await this.#engine.refreshConnectorConnections();
    this.#toast.success(`Connected to ${name}`);
    inBackground('Testing a connector', this.#tests.afterConnected(id));
    return null;
  }
}
