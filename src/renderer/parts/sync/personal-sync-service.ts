import { effect, inject, Service, untracked } from '@angular/core';
import { errorCode, type ImportChoice, type UploadPreview } from '@corvelane/protocol';
import { AccountService } from '../../app/account/account-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { cloudChanges } from './cloud-changes.ts';
import { nothingToReview } from './import-clashes.ts';
import { SyncConnectService } from './sync-connect-service.ts';

/** Lets the person's own folder follow their account, and asks first where this device has something to bring along. */
@Service()
export class PersonalSyncService {
  readonly #engine = inject(EngineService);
  readonly #changes = cloudChanges(this.#engine);
  readonly #folder = inject(BRIDGE).personalFolder;
  readonly #dialogs = inject(DialogService);
  readonly #toast = inject(ToastService);
  /** The person for whom this run has seen to it. Whoever signs in after them takes the folder along. */
  #asked: string | null = null;

  constructor() {
    const { user } = inject(AccountService);
    const connecting = inject(SyncConnectService).busy;
    effect(() => {
      const id = user()?.id;
      // Who signed in to connect the workspace is asked about that first.
      if (!id || !this.#engine.cloudSyncStatus() || connecting() || this.#asked === id) return;
      this.#asked = id;
      untracked(() => inBackground('Offering the personal folder to the account', this.#offer(id)));
    });
  }

  /** For a person who asks for it, whatever they answered before. */
  async add(): Promise<void> {
    await attempt({ told: this.#toast }, async () => this.#review(await this.#changes.personalPreview()));
  }

  async #offer(userId: string): Promise<void> {
    const preview = await this.#previewIfApart(userId);
    if (!preview) return;
    const declined = !nothingToReview(preview) && (await this.#folder.importDeclined());
    if (!declined) await this.#review(preview);
  }

  /** Null when the folder follows the account already, or cannot. */
  async #previewIfApart(userId: string): Promise<UploadPreview | null> {
    try {
      const { workspaceId, userId: follows } = await this.#engine.personalStatus();
      if (!workspaceId) return await this.#changes.personalPreview();
      if (follows !== userId) this.#askLater(userId);
      return null;
    } catch (error) {
      const code = errorCode(error);
      if (code === 'signed_out') this.#askLater(userId);
      if (code) return null;
      throw error;
    }
  }

  /** The engine hears of a sign-in after the window, and tells a new status then. */
  #askLater(userId: string): void {
    if (this.#asked === userId) this.#asked = null;
  }

  async #review(preview: UploadPreview): Promise<void> {
    if (nothingToReview(preview)) return this.#connect([]);
    await this.#dialogs.allClosed();
    const { openPersonalImport } = await import('./personal-import-dialog.ts');
    const choices = await openPersonalImport(this.#dialogs, preview);
    await (choices ? this.#connect(choices) : this.#folder.declineImport());
  }

  async #connect(choices: ImportChoice[]): Promise<void> {
    await attempt({ told: this.#toast }, () => this.#changes.personalConnect(choices));
  }
}
