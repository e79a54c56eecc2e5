import { Component, computed, inject, input } from '@angular/core';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { openOffer } from './open-offer.ts';

/** The plugins or themes that the person uses elsewhere and this workspace lacks. */
@Component({
  selector: 'cvl-account-offers',
  imports: [Button, Panel],
  template: `
    @if (offers().length) {
      <section class="cvl-offers" aria-labelledby="account-offers">
        <h2 id="account-offers">On your account</h2>
        <p class="cvl-meta">
          @if (kind() === 'plugins') {
            Plugins you use in another workspace or on another device. Installing one here asks your approval first.
          } @else {
            Themes you use in another workspace or on another device.
          }
        </p>
        <ul cvlPanel="flush">
          @for (offer of offers(); track offer.key) {
            <li>
              <div>
                <p class="truncate font-medium" [title]="offer.label">{{ offer.label }}</p>
                <p class="cvl-meta truncate" [title]="offer.sourceLabel">{{ offer.sourceLabel }}</p>
              </div>
              <button
                cvlButton
                variant="outline"
                size="sm"
                [attr.aria-label]="labels[offer.action] + ' ' + offer.label"
                (click)="install(offer.key)"
              >
                {{ labels[offer.action] }}
              </button>
            </li>
          }
        </ul>
      </section>
    }
  `,
})
export class AccountOffersComponent {
  readonly kind = input.required<'plugins' | 'themes'>();
  readonly #dialogs = inject(DialogService);
  readonly #account = inject(AccountInstallsService);
  protected readonly offers = computed(() =>
    this.kind() === 'plugins' ? this.#account.offeredPlugins() : this.#account.offeredThemes(),
  );
  protected readonly labels = { install: 'Install', 'choose-folder': 'Choose folder…' } as const;

  protected async install(key: string): Promise<void> {
    const offer = this.offers().find((one) => one.key === key);
    if (offer) await openOffer(this.#dialogs, this.kind(), offer);
  }
}
