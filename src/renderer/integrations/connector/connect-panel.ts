/*
 * Shows whether this computer is connected to one connector and offers the controls that its kind
 * of auth calls for. Connecting and disconnecting run inside #working, which marks the panel busy
 * and passes on the error signal; each way of connecting ends in #connect, which signs in, rereads
 * the connections and starts a test. The page follows from values computed over the connector
 * input, the engine's connection entries and the test service's results, so the methods change
 * those sources and not the page. Stored keys and sign-ins that a server runs by itself are left
 * to two child components.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { type Connector, type ConnectorAuth, ownEntry } from '@corvelane/protocol';
import { ownAppRedirectUrl } from '@corvelane/protocol/model/connectors/oauth-client';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { connectionSentence } from '../../parts/connectors/connector-status.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { CopyButton } from '../../ui/controls/copy-button.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Note } from '../../ui/status/note.ts';
import { connectorChanges } from '../connector-changes.ts';
import { ConnectorKeys } from './connector-keys.ts';
import { DeviceSignIn } from './device-sign-in.ts';

/**
 * Stands in when a failed sign-in comes with no reason.
 */
const NOT_COMPLETED = 'The sign-in was not completed. Click Connect to try again.';

/** Connects this computer to one connector, in the way that its service wants, and tries it out. */
@Component({
  selector: 'cvl-connect-panel',
  imports: [Button, ConnectorKeys, CopyButton, DeviceSignIn, Field, Icon, Note, TextInput],
  hostDirectives: [Panel],
  host: { role: 'region', 'aria-label': 'Connect' },
  template: `
    @let connector = this.connector();
    <div class="grid grid-cols-1 gap-4">
      <header class="flex items-baseline justify-between gap-4">
        <h2 class="font-semibold">Connect</h2>
        <span class="cvl-meta" role="status" [class.text-warning]="connection()?.expired">{{ sentence() }}</span>
      </header>

      @if (connector.auth === 'oauth' && !connected()) {
        <div>
          <button cvlButton [disabled]="busy() !== null || !connector.url" (click)="connectOAuth()">
            {{ busy() === 'connect' ? 'Connecting…' : 'Connect with ' + connector.name }}
          </button>
        </div>
      } @else if (connector.auth === 'own-app' && !connected()) {
        <div class="grid grid-cols-1 gap-1">
          <span class="font-medium">Redirect URL</span>
          <div class="flex gap-2">
            <code class="cvl-input flex min-w-0 items-center font-mono select-all">
              <span class="truncate">{{ redirectUrl() }}</span>
            </code>
            <button cvlButton variant="outline" [cvlCopyButton]="redirectUrl()" #copy="cvlCopyButton">
              <cvl-icon [name]="copy.copied() ? 'lucideCheck' : 'lucideCopy'" size="14" />
              {{ copy.copied() ? 'Copied' : 'Copy' }}
            </button>
          </div>
          <span class="cvl-hint">
            Use this address when you create the app on the vendor's developer console, before filling in the fields
            below.
          </span>
        </div>
        <form class="grid gap-4" (submit)="$event.preventDefault(); connectOwnApp()">
          <div class="grid grid-cols-[repeat(auto-fit,minmax(min(12rem,100%),1fr))] gap-4">
            <cvl-field label="Client ID">
              <input
                cvlInput
                id="cvl-cnx-client-id"
                autocomplete="off"
                [value]="clientId()"
                (input)="clientId.set($any($event.target).value)"
              />
            </cvl-field>
            <cvl-field label="Client secret">
              <input
                cvlInput
                type="password"
                id="cvl-cnx-client-secret"
                autocomplete="off"
                [value]="clientSecret()"
                (input)="clientSecret.set($any($event.target).value)"
              />
            </cvl-field>
          </div>
          <div>
            <button cvlButton type="submit" [disabled]="!canConnectOwnApp()">
              {{ busy() === 'connect' ? 'Connecting…' : 'Connect' }}
            </button>
          </div>
        </form>
      } @else if (connector.auth === 'api-key') {
        <cvl-connector-keys [connector]="connector" [temporary]="temporary" />
      }

      @if (needsSignIn()) {
        <cvl-device-sign-in [connector]="connector" />
      }
      @if (showSignInOffer()) {
        <p>This server needs you to sign in before its tools work.</p>
        <div>
          <button cvlButton [disabled]="busy() !== null" (click)="acceptSignInOffer()">
            {{ busy() === 'connect' ? 'Connecting…' : 'Sign in with ' + connector.name }}
          </button>
        </div>
      }
      @if (error(); as error) {
        <p cvlNote="error">{{ error }}</p>
      }
      @if (temporary()) {
        <p cvlNote="warning">
          This computer offers no keychain encryption, so Corvelane forgets this when it is closed.
        </p>
      }
      @if (connected()) {
        <div class="flex gap-2">
          <button cvlButton variant="outline" [disabled]="isTesting()" (click)="test()">
            {{ isTesting() ? 'Testing…' : 'Test connection' }}
          </button>
          @if (connector.auth !== 'none') {
            <button cvlButton variant="destructive" [disabled]="busy() !== null" (click)="disconnect()">
              {{ busy() === 'disconnect' ? 'Disconnecting…' : 'Disconnect' }}
            </button>
          }
        </div>
      }
      @if (result(); as result) {
        @if (result.ok) {
          <p class="cvl-meta" role="status">{{ result.sentence }}</p>
        } @else {
          <p cvlNote="error">{{ result.sentence }} {{ advice() }}</p>
        }
      }
    </div>
  `,
})
export class ConnectPanelComponent {
  readonly connector = input.required<Connector>();
  readonly redirectUrl = input(ownAppRedirectUrl());

  readonly #engine = inject(EngineService);
  readonly #bridge = inject(BRIDGE);
  readonly #tests = inject(ConnectorTestService);
  readonly #toast = inject(ToastService);
  readonly #changes = connectorChanges(this.#engine);
  /**
   * Computed, so that everything derived from it moves along when the parent passes another
   * connector.
   */
  readonly #id = computed(() => this.connector().id);

  /**
   * Undefined as long as the engine has no entry for this connector, which the readers below treat
   * as not connected.
   */
  protected readonly connection = computed(() => ownEntry(this.#engine.connectorConnections(), this.#id()));
  /** Whether there is anything to test or to end, which says nothing of how the last test went. */
  protected readonly connected = computed(
    () => this.connector().auth === 'none' || this.connection()?.connected === true,
  );
  /**
   * Reads the test service's connections, not the engine's. A failed test can therefore say 'Not
   * connected' here while connected() stays true and the Test and Disconnect buttons remain.
   * Without an entry, only a connector that needs no auth counts as connected.
   */
  protected readonly sentence = computed(() => {
    const { auth } = this.connector();
    const known = ownEntry(this.#tests.connections(), this.#id());
    return connectionSentence(known ?? { connected: auth === 'none' }, auth);
  });

  /**
   * Names the action and not just that there is one: the button concerned changes its label, while
   * a check for null disables the other sign-in and disconnect buttons too.
   */
  protected readonly busy = signal<'connect' | 'disconnect' | null>(null);
  protected readonly error = signal<string | null>(null);
  protected readonly clientId = signal('');
  protected readonly clientSecret = signal('');
  /**
   * '  ' with 'abc' gives false, since both need something left after trimming. It is false during
   * an action as well, which keeps a second submit out.
   */
  protected readonly canConnectOwnApp = computed(
    () => this.clientId().trim() !== '' && this.clientSecret().trim() !== '' && this.busy() === null,
  );
  /** What the person gave last is in no keychain. */
  protected readonly temporary = signal(false);

  protected readonly result = computed(() => this.#tests.resultFor(this.#id()));
  /**
   * What to add to the sentence of a failed test. A refusal for lack of a sign-in comes first and
   * adds nothing, whatever the transport. Otherwise an http connector gets the hint about its
   * address, and a stdio one the hint about its program, but only if its connection is allowed.
   */
  protected readonly advice = computed(() => {
    const { transport } = this.connector();
    if (this.result()?.unauthorized) return '';
    if (transport !== 'stdio') return 'Check its address and your connection, then test it again.';
    return this.connection()?.allowed ? 'Check that the program is installed, then test it again.' : '';
  });
  protected readonly isTesting = computed(() => this.#tests.isFetching(this.#id()));
  /**
   * Needs all four conditions: no catalogue entry, auth 'none', an address, and a last test that
   * was refused as unauthorized. Accepting the offer changes auth to 'oauth', which ends it and
   * brings up the usual Connect button until the sign-in succeeds.
   */
  protected readonly showSignInOffer = computed(() => {
    const { catalog, auth, url } = this.connector();
    return !catalog && auth === 'none' && Boolean(url) && this.result()?.unauthorized === true;
  });
  /**
   * Keys come before the sign-in: with secrets A and B and only A stored, every() is false and the
   * sign-in stays hidden. A connector without secrets passes at once, because every() is true for
   * an empty list.
   */
  protected readonly needsSignIn = computed(() => {
    const { signIn, secrets = [] } = this.connector();
    // No connection entry counts as not signed in and nothing stored.
    const { signedIn, secretsSet = [] } = this.connection() ?? {};
    return signIn && !signedIn && secrets.every((name) => secretsSet.includes(name));
  });

  protected async connectOAuth(): Promise<void> {
    await this.#working('connect', () => this.#connect('oauth'));
  }

  /**
   * Stores the app's credentials first, because #connect passes on only the kind of auth and not
   * the credentials themselves.
   */
  protected async connectOwnApp(): Promise<void> {
    // The same condition as the button's, so a submit that arrives during another action does
    // nothing.
    if (!this.canConnectOwnApp()) return;
    const { id, url } = this.connector();
    const app = { client_id: this.clientId().trim(), client_secret: this.clientSecret().trim() };
    await this.#working('connect', async () => {
      const { error } = await this.#bridge.connectorSetSecret(id, 'own-app', JSON.stringify(app), url);
      // The bridge reports this failure in its reply. Throwing makes it end the work here, before
      // a sign-in starts with credentials that were not stored.
      if (error) throw new Error(error);
      await this.#connect('own-app');
      // Reached only after a sign-in that worked. A failure throws earlier and leaves both fields
      // as they were typed.
      this.clientId.set('');
      this.clientSecret.set('');
    });
  }

  /** The server turned out to want a sign-in: its page says so from now on. */
  protected async acceptSignInOffer(): Promise<void> {
    await this.#working('connect', async () => {
      // Comes first, so that a failed update ends the work before any sign-in opens.
      await this.#changes.updateConnector(this.#id(), { auth: 'oauth' });
      // Named outright, because the connector input may still say 'none' at this point.
      await this.#connect('oauth');
    });
  }

  /**
   * Runs outside #working: progress shows through isTesting and the outcome through result, so a
   * test neither blocks the other buttons nor sets error.
   */
  protected async test(): Promise<void> {
    await this.#tests.fetch(this.connector());
  }

  protected async disconnect(): Promise<void> {
    await this.#working('disconnect', async () => {
      const { error } = await this.#bridge.connectorDisconnect(this.#id());
      if (error) throw new Error(error);
      this.temporary.set(false);
      // The last result belongs to the connection that has just ended and would otherwise stay on
      // the page.
      this.#tests.clearResult(this.#id());
      // connected() reads the engine's entries, so the panel changes over only when these are
      // fresh.
      await this.#engine.refreshConnectorConnections();
    });
  }

  /** Ends when the person has signed in, in their browser, or has not. */
  async #connect(auth: ConnectorAuth): Promise<void> {
    const { id, name, url } = this.connector();
    // Without an address there is nothing to sign in to, and the call ends with no error and no
    // toast.
    if (!url) return;
    // Takes an earlier failure off the page before the person goes to the browser.
    this.#tests.clearResult(this.#id());
    const answer = await this.#bridge.connectorConnect(id, url, auth);
    // An empty reason falls back as well, which ?? would let through as a blank message.
    if (!answer.ok) throw new Error(answer.error || NOT_COMPLETED);
    // Set on each sign-in that works, so a later one with lasting storage takes the warning away
    // again.
    this.temporary.set(answer.storedIn === 'session');
    await this.#engine.refreshConnectorConnections();
    const identity = ownEntry(this.#engine.connectorConnections(), id)?.identity;
    this.#toast.success(`Connected to ${name}${identity ? ` as ${identity}` : ''}`);
    // Not awaited, so the panel stops being busy when the sign-in is done. A test that fails then
    // shows as a result and not as a failed sign-in.
    inBackground('Testing a connector', this.#tests.afterConnected(id));
  }

  /**
   * Does not check whether another action is running; the buttons do that through busy. The reset
   * at the end relies on attempt settling normally when the work throws, or the buttons would stay
   * disabled.
   */
  async #working(what: 'connect' | 'disconnect', work: () => Promise<void>): Promise<void> {
    this.busy.set(what);
    await attempt({ told: this.error }, work);
    this.busy.set(null);
  }
}
