import { Component, computed, inject, signal } from '@angular/core';
import type { ProfileChange } from '@corvelane/shared/bridge/account';
import { AccountService } from '../../app/account/account-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { CLOUD_OFFERS } from '../../app/sync/cloud-offers.ts';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { Note } from '../../ui/status/note.ts';

/** Who is signed in, and the person's profile: in the account, or on this device while there is none. */
@Component({
  selector: 'cvl-account-settings',
  imports: [Button, Field, Icon, Note, SettingsHeaderComponent, SettingsRow, SettingsSectionComponent, TextInput],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Account" [description]="headline()">
      @if (account.user()) {
        <div class="flex gap-2">
          <button cvlButton variant="outline" (click)="account.manage()">
            Manage account<cvl-icon name="lucideArrowUpRight" size="14" />
          </button>
          <button cvlButton variant="ghost" edge="end" (click)="account.signOut()">Log out</button>
        </div>
      } @else {
        <button cvlButton (click)="account.signIn()">Sign in</button>
      }
    </cvl-settings-header>

    @if (account.user(); as user) {
      @if (cloud.syncOffered()) {
        <cvl-settings-section>
          <div cvlSettingsRow>
            <b class="font-semibold">This workspace is not synced</b>
            <button cvlButton variant="outline" (click)="cloud.startSync()">Sync this workspace</button>
          </div>
        </cvl-settings-section>
      }
      <cvl-settings-section title="Profile" [description]="purpose">
        <div class="grid grid-cols-2 gap-4">
          <cvl-field label="Name">
            <input cvlInput [value]="user.name" (change)="save({ name: $any($event.target).value })" />
          </cvl-field>
          <cvl-field label="Role">
            <input
              cvlInput
              placeholder="e.g. Builder"
              [value]="user.role"
              (change)="save({ role: $any($event.target).value })"
            />
          </cvl-field>
        </div>
        @if (refusal(); as refusal) {
          <p cvlNote="error" class="mt-3">{{ refusal }}</p>
        }
      </cvl-settings-section>
    } @else {
      @if (account.signInFailed()) {
        <p cvlNote="error">The sign-in did not finish. Try again.</p>
      }
      <cvl-settings-section title="Profile" [description]="purpose">
        <div class="grid grid-cols-2 gap-4">
          <cvl-field label="Display name">
            <input
              cvlInput
              [value]="settings.name()"
              (input)="settings.setProfile({ name: $any($event.target).value })"
            />
          </cvl-field>
          <cvl-field label="Role">
            <input
              cvlInput
              placeholder="e.g. Builder"
              [value]="settings.role()"
              (input)="settings.setProfile({ role: $any($event.target).value })"
            />
          </cvl-field>
        </div>
      </cvl-settings-section>
    }
  `,
})
export class AccountSettingsComponent {
  protected readonly account = inject(AccountService);
  protected readonly settings = inject(SettingsService);
  protected readonly cloud = inject(CLOUD_OFFERS);
  protected readonly purpose = 'Agents read this when planning work.';
  protected readonly headline = computed(() => this.account.user()?.email ?? 'You are not signed in.');
  protected readonly refusal = signal<string | null>(null);

  protected async save(change: ProfileChange): Promise<void> {
    this.refusal.set(await this.account.updateProfile(change));
  }
}
