import { Component, computed, inject } from '@angular/core';
import { AccountService } from '../app/account/account-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { MENU } from '../ui/overlays/menu.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { CLOUD_OFFERS } from '../app/sync/cloud-offers.ts';

/** Says who is signed in, and offers to sign in or out. */
@Component({
  selector: 'cvl-account-menu',
  imports: [IconButton, MENU, Tooltip],
  template: `
    <button
      cvlIconButton="lucideCircleUser"
      cvlTooltip="Account"
      [attr.aria-label]="label()"
      [cvlMenuTrigger]="menu"
    ></button>
    <ng-template #menu>
      <div cvlMenu>
        @if (account.user(); as user) {
          <span class="cvl-section">{{ user.email }}</span>
          @if (cloud.openFromCloud; as openFromCloud) {
            <button cvlMenuItem (chosen)="openFromCloud()">Open from cloud…</button>
          }
          <button cvlMenuItem (chosen)="ui.openSettings('account')">Account settings</button>
          <hr />
          <button cvlMenuItem (chosen)="account.signOut()">Log out</button>
        } @else {
          <p class="px-2 py-1 text-muted-foreground">Sign in for sync, sharing and Corvelane AI.</p>
          <button cvlMenuItem (chosen)="account.signIn()">Sign in</button>
        }
      </div>
    </ng-template>
  `,
})
export class AccountMenuComponent {
  protected readonly account = inject(AccountService);
  protected readonly ui = inject(UiStateService);
  protected readonly cloud = inject(CLOUD_OFFERS);
  protected readonly label = computed(() => (this.account.user() ? 'Account' : 'Account, signed out'));
}
