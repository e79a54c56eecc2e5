import { Component, computed, DestroyRef, inject, input, signal } from '@angular/core';
import { folderName } from '@corvelane/protocol';
import { domainApproved } from '@corvelane/protocol/model/network/approved-domains';
import { attempt } from '../../../app/errors/attempt.ts';
import { SecureRoot } from '../../../ui/behaviour/secure-root.ts';
import type { BridgeHandle } from '../../artifacts/artifact-bridge.ts';
import { ArtifactBridgeService } from '../../artifacts/artifact-bridge-service.ts';
import { SandboxFrame } from '../../artifacts/sandbox-frame.ts';
import type { FrameContent } from '../../artifacts/sandbox-frame-service.ts';
import { topFolderOf } from '../../artifacts/scopes.ts';
import { Button } from '../../../ui/controls/button.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import {
  consentConsequences,
  consentDue,
  consentQuestions,
  declaredReach,
  hostText,
  type Reach,
  scopeText,
} from './consent.ts';

const NOTHING: Reach = { scopes: [], domains: [], localAddresses: [] };

/** An HTML file at work, with what it may reach. It is made anew for each file, which forgets what was declined. */
@Component({
  selector: 'cvl-artifact-view',
  imports: [Button, SandboxFrame, SecureRoot],
  host: { class: 'flex h-full flex-col' },
  template: `
    @if (due(); as due) {
      <section cvlSecureRoot class="cvl-file-consent" aria-label="What this artifact asks for">
        @for (question of questions(due); track question) {
          <p class="font-medium">{{ question }}</p>
        }
        <p class="text-meta text-muted-foreground">{{ consequences(due, activeScopes()) }}</p>
        <div class="mt-1 flex gap-2">
          <button cvlButton size="sm" [disabled]="busy()" (click)="grantAccess(due)">Allow</button>
          <button cvlButton size="sm" variant="outline" (click)="declineAccess(due)">Don’t allow</button>
        </div>
      </section>
    }
    <cvl-sandbox-frame [content]="document()" [label]="name()" (loaded)="attachBridge($event)" />
    @if (granted().length || reachableHosts().length || reachableLocal().length) {
      <footer class="cvl-file-reach cvl-secure-root">
        @if (granted().length) {
          <span>
            Reading and changing {{ scopeText(activeScopes()) }}.
            <button class="cvl-link" (click)="revokeScopes()">Remove access</button>
          </span>
        }
        @if (reachableHosts().length) {
          <span>Reaches {{ hostText(reachableHosts()) }}.</span>
        }
        @if (reachableLocal().length) {
          <span>
            Reaches {{ hostText(reachableLocal()) }} on your computer or local network.
            <button class="cvl-link" (click)="revokeLocalAddresses()">Remove access</button>
          </span>
        }
      </footer>
    }
  `,
})
export class ArtifactView {
  readonly path = input.required<string>();
  readonly html = input.required<string>();

  readonly #bridges = inject(ArtifactBridgeService);
  readonly #toast = inject(ToastService);
  readonly #declined = signal(NOTHING);
  #bridge: BridgeHandle | undefined;

  protected readonly busy = signal(false);
  protected readonly name = computed(() => folderName(this.path()));
  protected readonly document = computed((): FrameContent => ({ html: this.html(), bridge: 'artifact' }));
  protected readonly granted = computed(() => this.#bridges.grantedScopes(this.path()));
  protected readonly activeScopes = computed(() => {
    const home = topFolderOf(this.path());
    return [...new Set([...(home === null ? [] : [home]), ...this.granted()])];
  });
  readonly #declared = computed(() => declaredReach(this.html()));
  readonly #allowed = computed((): Reach => ({
    scopes: this.activeScopes(),
    domains: this.#bridges.approvedDomains(),
    localAddresses: this.#bridges.approvedLocalAddresses(this.path()),
  }));
  protected readonly due = computed(() => consentDue(this.#declared(), this.#allowed(), this.#declined()));
  protected readonly reachableHosts = computed(() =>
    this.#declared().domains.filter((host) => domainApproved(host, this.#allowed().domains)),
  );
  protected readonly reachableLocal = computed(() =>
    this.#declared().localAddresses.filter((address) => this.#allowed().localAddresses.includes(address)),
  );

  protected readonly questions = consentQuestions;
  protected readonly consequences = consentConsequences;
  protected readonly scopeText = scopeText;
  protected readonly hostText = hostText;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.#bridge?.close());
  }

  protected attachBridge(frame: HTMLIFrameElement): void {
    this.#bridge?.close();
    this.#bridge = this.#bridges.attach({
      frame,
      artifactPath: this.path(),
      scopes: this.activeScopes,
      domains: () => this.#declared().domains,
      localAddresses: () => this.#declared().localAddresses,
    });
  }

  protected grantAccess({ scopes, domains, localAddresses }: Reach): Promise<void> {
    return this.#change(async () => {
      const path = this.path();
      if (scopes.length) await this.#bridges.grant(path, [...this.activeScopes(), ...scopes]);
      if (domains.length) await this.#bridges.approveDomains(domains);
      if (localAddresses.length) await this.#bridges.approveLocalAddresses(path, localAddresses);
    });
  }

  protected declineAccess(due: Reach): void {
    this.#declined.update((declined) => ({
      scopes: [...declined.scopes, ...due.scopes],
      domains: [...declined.domains, ...due.domains],
      localAddresses: [...declined.localAddresses, ...due.localAddresses],
    }));
  }

  protected revokeScopes(): Promise<void> {
    return this.#change(() => this.#bridges.revoke(this.path()));
  }

  protected revokeLocalAddresses(): Promise<void> {
    return this.#change(() => this.#bridges.revokeLocalAddresses(this.path()));
  }

  /** The card and the line below show what is stored, whatever becomes of the change. */
  async #change(work: () => Promise<void>): Promise<void> {
    await attempt({ told: this.#toast, busy: this.busy }, work);
  }
}
