import { computed, effect, inject, Service, signal, untracked } from '@angular/core';
import type { CloudWorkspace } from '@corvelane/shared/bridge/workspaces';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import type { CloudOffers } from '../../app/sync/cloud-offers.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { takeBack } from './take-back.ts';

/** The way from a folder that is only on this device to one that follows a cloud workspace. */
@Service()
export class SyncConnectService implements CloudOffers {
  readonly #engine = inject(EngineService);
  readonly #account = inject(AccountService);
  readonly #cloud = inject(BRIDGE).cloud;
  readonly #confirm = inject(ConfirmService);
  readonly #dialogs = inject(DialogService);
  readonly #toast = inject(ToastService);
  readonly #busy = signal(false);
  #startsAfterSignIn = false;

  readonly busy = this.#busy.asReadonly();
  readonly syncOffered = computed(() => this.#engine.cloudSyncStatus()?.workspaceId === null);

  constructor() {
    effect(() => {
      const signedIn = this.#account.user() !== null;
      const failed = this.#account.signInFailed();
      untracked(() => {
        if (failed) this.#startsAfterSignIn = false;
        if (signedIn && this.#startsAfterSignIn) inBackground('Connecting the folder', this.startSync());
      });
    });
  }

  /** Connects this folder to a new cloud workspace of its name, once the person has seen what goes up. */
  async startSync(): Promise<void> {
    if (this.#busy()) return;
    this.#startsAfterSignIn = this.#account.user() === null;
    if (this.#startsAfterSignIn) {
      this.#toast.info('Sign in to sync this workspace.');
      this.#account.signIn();
      return;
    }
    await attempt({ told: this.#toast, busy: this.#busy }, () => this.#connect(this.#engine.workspaceName()));
  }

  async #connect(name: string): Promise<void> {
    const offerExisting = (await this.connectable()).length > 0;
    const created = await this.#cloud.createWorkspace(name);
    if ('refused' in created) {
      if (created.refused === 'invalid_name') await this.#openCloudWorkspaces('connect', name, true);
      else this.#toast.error('Could not sync this workspace. Try again.');
      return;
    }
    const { workspaceId } = created;
    const { openUploadPreview } = await import('./upload-preview.ts');
    const answer = await openUploadPreview(this.#dialogs, {
      workspaceId,
      workspaceName: name,
      fresh: true,
      offerExisting,
    });
    if (answer && answer !== 'pick_existing') return;
    const problem = await takeBack(workspaceId, this.#engine, this.#cloud);
    if (problem) this.#toast.error(problem);
    if (answer === 'pick_existing') await this.connectExisting();
  }

  /** The account's workspaces that no folder of this device follows; none while they cannot be asked for. */
  async connectable(): Promise<CloudWorkspace[]> {
    const workspaces = await this.#cloud.workspaces().catch(() => []);
    inBackground('Taking over the name of the cloud workspace', this.#engine.adoptCloudName(workspaces));
    return workspaces.filter(({ localPath }) => localPath === null);
  }

  readonly connectExisting = (): Promise<void> =>
    this.#openCloudWorkspaces('connect', this.#engine.workspaceName(), false);

  readonly openFromCloud = (): Promise<void> => this.#openCloudWorkspaces('open', '', false);

  confirmDisconnect(name: string | null): Promise<boolean> {
    return this.#confirm.ask({
      title: `Disconnect from ${name ?? 'the cloud workspace'}?`,
      body: 'Your files stay in this folder. Other devices keep syncing.',
      confirmLabel: 'Disconnect',
      destructive: false,
    });
  }

  async #openCloudWorkspaces(action: 'open' | 'connect', suggestedName: string, nameRefused: boolean): Promise<void> {
    const { CloudWorkspaceDialogComponent } = await import('./cloud-workspaces-dialog.ts');
    const workspaces = await this.#cloud.workspaces().catch(() => null);
    await this.#dialogs.open(CloudWorkspaceDialogComponent, {
      size: 'md',
      context: { workspaces, action, suggestedName, nameRefused },
    });
  }
}
