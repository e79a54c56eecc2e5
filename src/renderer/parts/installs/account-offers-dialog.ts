import { Component } from '@angular/core';
import type { InstallOffer } from '../../app/account/account-installs.ts';
import { Button } from '../../ui/controls/button.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';

export interface OffersContext {
  plugins: readonly InstallOffer[];
  themes: readonly InstallOffer[];
}

/** Asks once whether what the person uses elsewhere shall come here too. Answers "review" when it shall. */
@Component({
  selector: 'cvl-account-offers-dialog',
  imports: [Button, DIALOG, Panel],
  template: `
    <h2 cvlDialogTitle>{{ title }}</h2>
    <p class="text-muted-foreground">You use these in another workspace or on another device.</p>
    <section class="cvl-offers" tabindex="0" role="group" aria-label="Plugins and themes">
      <ul cvlPanel="flush">
        @for (offer of offers; track $index) {
          <li data-account-offer>
            <div>
              <p class="truncate font-medium" [title]="offer.label">{{ offer.label }}</p>
              <p class="cvl-meta truncate" [title]="offer.sourceLabel">{{ offer.sourceLabel }}</p>
            </div>
          </li>
        }
      </ul>
    </section>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Not now</button>
      <button cvlButton (click)="dialog.close('review')">Review and install</button>
    </footer>
  `,
})
export class AccountOffersDialogComponent {
  protected readonly dialog = injectDialog<OffersContext, 'review'>();
  protected readonly offers = [...this.dialog.context.plugins, ...this.dialog.context.themes];
  protected readonly title = titleOf(this.dialog.context);
}

function titleOf({ plugins, themes }: OffersContext): string {
  if (themes.length === 0) return 'Install your plugins here?';
  return plugins.length === 0 ? 'Install your themes here?' : 'Install your plugins and themes here?';
}
