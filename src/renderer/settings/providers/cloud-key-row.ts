import { Component, computed, inject, input, signal } from '@angular/core';
import { CloudKeyProvider } from '@corvelane/protocol/model/vocabulary';
import { AccountService } from '../../app/account/account-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { Note, type NoteTone } from '../../ui/status/note.ts';
import { ProviderKeyInput } from '../../parts/providers/provider-key-input.ts';
import { CloudKeysService, cloudKeySentence } from '../../parts/providers/cloud-keys.ts';
import type { ProviderCard } from './provider-cards.ts';

/** The provider's key that the account keeps for runs in the cloud. Nothing while nobody is signed in. */
@Component({
  selector: 'cvl-cloud-key-row',
  imports: [Button, Icon, Note, ProviderKeyInput],
  host: { class: 'cvl-cloud-key empty:hidden' },
  template: `
    @if (provider(); as provider) {
      <p class="cvl-meta">
        <cvl-icon name="lucideCloud" size="14" />
        {{ kept() ? 'In the cloud: a key ending in ' + kept()!.hint + '.' : 'Not in the cloud.' }}
      </p>
      <div class="cvl-secret">
        @if (card().configured) {
          <button cvlButton variant="ghost" size="sm" [disabled]="busy()" (click)="send(provider)">
            {{ busy() ? 'Saving…' : 'Use this key in the cloud' }}
          </button>
        }
        <button cvlButton variant="ghost" size="sm" [edge]="kept() ? undefined : 'end'" (click)="toggleEditing()">
          {{ editing() ? 'Cancel' : kept() ? 'Replace the cloud key' : 'Add a cloud key' }}
        </button>
        @if (kept()) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            edge="end"
            class="text-warning"
            [disabled]="busy()"
            (click)="remove(provider)"
          >
            Remove from the cloud
          </button>
        }
      </div>
      @if (editing()) {
        <form class="cvl-secret" (submit)="$event.preventDefault(); save(provider)">
          <input [(cvlProviderKey)]="key" placeholder="API key for the cloud" aria-label="API key for the cloud" />
          <button cvlButton type="submit" [disabled]="busy() || !key().trim()">
            {{ busy() ? 'Saving…' : 'Save' }}
          </button>
        </form>
      }
      @if (note(); as note) {
        <p [cvlNote]="note.tone">{{ note.text }}</p>
      }
    }
  `,
})
export class CloudKeyRow {
  readonly card = input.required<ProviderCard>();

  readonly #user = inject(AccountService).user;
  readonly #keys = inject(CloudKeysService);
  readonly #confirm = inject(ConfirmService);
  protected readonly provider = computed(() =>
    this.#user() ? (CloudKeyProvider.safeParse(this.card().id).data ?? null) : null,
  );
  protected readonly kept = computed(() => this.#keys.keyFor(this.card().id));
  protected readonly editing = signal(false);
  protected readonly key = signal('');
  protected readonly busy = signal(false);
  protected readonly note = signal<{ tone: NoteTone; text: string } | null>(null);

  protected toggleEditing(): void {
    this.editing.update((editing) => !editing);
    this.key.set('');
    this.note.set(null);
  }

  protected async send(provider: CloudKeyProvider): Promise<void> {
    const { label } = this.card();
    const agreed = await this.#confirm.ask({
      title: `Use your ${label} key in the cloud?`,
      body: `Corvelane keeps the key encrypted on its servers and uses it only for runs you start in the cloud. ${label} bills your account for those runs. You can remove the key from the cloud at any time.`,
      confirmLabel: 'Use it in the cloud',
      destructive: false,
    });
    if (agreed)
      await this.#work('Saved to the cloud.', async () => refusalOf(await this.#keys.sendDeviceKey(provider)));
  }

  protected async save(provider: CloudKeyProvider): Promise<void> {
    const key = this.key().trim();
    if (!key) return;
    const saved = await this.#work('Saved in the cloud.', async () => refusalOf(await this.#keys.set(provider, key)));
    if (!saved) return;
    this.key.set('');
    this.editing.set(false);
  }

  protected async remove(provider: CloudKeyProvider): Promise<void> {
    const agreed = await this.#confirm.ask({
      title: `Remove the ${this.card().label} key from the cloud?`,
      body: 'Cloud runs on this key stop now. Agents keep running on this device with the key here.',
      confirmLabel: 'Remove from the cloud',
    });
    if (agreed) await this.#work('Removed from the cloud.', () => this.#keys.remove(provider));
  }

  async #work(success: string, work: () => Promise<string | null>): Promise<boolean> {
    if (this.busy()) return false;
    this.busy.set(true);
    this.note.set(null);
    try {
      const refusal = await work();
      this.note.set(
        refusal === null
          ? { tone: 'success', text: success }
          : { tone: 'error', text: cloudKeySentence(refusal, this.card().label) },
      );
      return refusal === null;
    } catch (error) {
      this.note.set({ tone: 'error', text: errorSentence(error) });
      return false;
    } finally {
      this.busy.set(false);
    }
  }
}

const refusalOf = (answer: object): string | null => ('refused' in answer ? String(answer.refused) : null);
