import { Component, computed, inject } from '@angular/core';
import { attempt } from '../../app/errors/attempt.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

/** What agents and files may reach without asking. */
@Component({
  selector: 'cvl-approvals',
  imports: [Button, SettingsSectionComponent, TextInput],
  host: { class: 'grid gap-3' },
  template: `
    <cvl-settings-section
      title="Approved domains"
      description="Sites agents may read without asking. * means any site; remove it to be asked on first visit. A host covers its subdomains."
    >
      <form class="flex gap-2" (submit)="$event.preventDefault(); add(domain)">
        <input #domain cvlInput class="font-mono" placeholder="example.com or *" aria-label="Domain" />
        <button cvlButton variant="outline" type="submit">Approve</button>
      </form>
      @if (settings.approvedDomains().length) {
        <div class="cvl-chips mt-2">
          @for (host of settings.approvedDomains(); track host) {
            <span class="cvl-chip">
              {{ host
              }}<button [attr.aria-label]="'Remove ' + host" (click)="told(settings.revokeDomain(host))">×</button>
            </span>
          }
        </div>
      } @else {
        <p class="cvl-meta mt-2">Agents will ask before reading any site.</p>
      }
    </cvl-settings-section>

    <cvl-settings-section
      title="Approved local addresses"
      description="Programs and devices on your computer or local network that a file may reach. Each is approved for that one file."
    >
      @for (file of files(); track file.path) {
        <div class="flex items-center gap-4 not-first:mt-2">
          <span class="grow truncate">{{ file.path }}</span>
          <span class="cvl-chips">
            @for (address of file.addresses; track address) {
              <span class="cvl-chip font-mono">
                {{ address
                }}<button
                  [attr.aria-label]="'Remove ' + address + ' from ' + file.path"
                  (click)="removeAddress(file, address)"
                >
                  ×
                </button>
              </span>
            }
          </span>
        </div>
      } @empty {
        <p class="cvl-meta">No file is approved to reach a local address.</p>
      }
    </cvl-settings-section>
  `,
})
export class Approvals {
  protected readonly settings = inject(SettingsService);
  readonly #toast = inject(ToastService);
  protected readonly files = computed(() =>
    Object.entries(this.settings.artifactLocalAddresses())
      .map(([path, addresses]) => ({ path, addresses }))
      .toSorted((a, b) => a.path.localeCompare(b.path)),
  );

  constructor() {
    void this.told(this.settings.refreshApprovedDomains());
  }

  protected async add(field: HTMLInputElement): Promise<void> {
    const host = hostOf(field.value);
    if (host && (await this.told(this.settings.grantDomain(host)))) field.value = '';
  }

  protected removeAddress({ path, addresses }: { path: string; addresses: readonly string[] }, address: string): void {
    const left = addresses.filter((other) => other !== address);
    void this.told(this.settings.setArtifactLocalAddresses(path, left));
  }

  protected async told(change: Promise<unknown>): Promise<boolean> {
    return attempt({ told: this.#toast }, () => change);
  }
}

/** People paste whole addresses. */
const hostOf = (typed: string): string =>
  typed
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .split('/')[0]!;
