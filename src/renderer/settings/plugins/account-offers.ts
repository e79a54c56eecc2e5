import { Component, inject } from '@angular/core';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { PluginInstallDialogComponent } from './plugin-install-dialog.ts';
import type { PluginInstallContext } from './plugin-installing.ts';

/** The plugins that the person uses elsewhere and this workspace lacks. */
@Component({
  selector: 'cvl-account-offers',
  imports: [Button, Panel],
  template: `
    @if (offers().length) {
      <section class="cvl-offers" aria-labelledby="plugin-offers">
        <h2 id="plugin-offers">On your account</h2>
        <p class="cvl-meta">
          Plugins you use in another workspace or on another device. Installing one here asks your approval first.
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
  readonly #dialogs = inject(DialogService);
  protected readonly offers = inject(AccountInstallsService).offeredPlugins;
  protected readonly labels = { install: 'Install', 'choose-folder': 'Choose folder…' } as const;

  protected async install(key: string): Promise<void> {
    const offer = this.offers().find((one) => one.key === key);
    if (!offer) return;
    const { source, fingerprint, action } = offer;
    await this.#dialogs.open<number, PluginInstallContext>(PluginInstallDialogComponent, {
      size: 'lg',
      context: { offer: { pluginId: key, source, fingerprint, chooseFolder: action === 'choose-folder' } },
    });
  }
}
