import { Component, inject } from '@angular/core';
import { SecureRoot } from '../../ui/behaviour/secure-root.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { PermissionSentence } from './permission-sentence.ts';
import { PluginInstalling } from './plugin-installing.ts';
import { SourceField } from './source-field.ts';

/** Says what a plugin will be able to do, before it is installed or first runs on this computer. */
@Component({
  selector: 'cvl-plugin-install-dialog',
  hostDirectives: [SecureRoot],
  imports: [Badge, Button, DIALOG, Icon, Note, PermissionSentence, SourceField],
  providers: [PluginInstalling],
  template: `
    <h2 cvlDialogTitle class="flex items-center gap-2">
      <cvl-icon class="text-muted-foreground" name="lucidePuzzle" />
      {{ installing.isRegrant ? 'Enable a plugin' : 'Install a plugin' }}
    </h2>
    <div class="mt-4 grid grid-cols-1 gap-4">
      @if (!installing.isRegrant) {
        <cvl-source-field
          [lookUp]="installing.lookUp"
          hint="A repository URL, a link to a plugin's folder, or a local folder via Browse. Shorthand works too: owner/repo, #ref for a branch or tag."
        />
      }
      @if (installing.lookUp.error(); as error) {
        <p cvlNote="error">{{ error }}</p>
      }
      @if (installing.offerGone()) {
        <p cvlNote>This source no longer holds the plugin your account lists.</p>
      }
      @if (installing.lookUp.entries().length) {
        <ul class="cvl-found" aria-label="Plugins in this source">
          @for (entry of installing.lookUp.entries(); track entry.id) {
            <li>
              @if (entry.error) {
                <p class="cvl-menu-item">
                  {{ entry.name }}
                  <span class="cvl-hint truncate" data-tone="error">
                    This plugin's details could not be read: {{ entry.error }}
                  </span>
                </p>
              } @else {
                <button
                  class="cvl-menu-item"
                  [attr.aria-pressed]="entry === installing.selected()"
                  [attr.data-selected]="entry === installing.selected() || null"
                  (click)="installing.selectedId.set(entry.id)"
                >
                  <b>{{ entry.name }}</b>
                  <span class="cvl-meta">{{ entry.version }}</span>
                  @if (entry.replaces) {
                    <span cvlBadge="warning" class="ms-auto">Replaces</span>
                  }
                </button>
              }
            </li>
          }
        </ul>
      }
      @if (installing.selected(); as entry) {
        @if (entry.sheet; as sheet) {
          <section class="cvl-grants" aria-labelledby="plugin-sheet">
            <h3 id="plugin-sheet">{{ verb }} {{ entry.name }}?</h3>
            @if (sheet.can.length) {
              <ul aria-label="What it can do">
                @for (sentence of sheet.can; track sentence) {
                  <li>
                    <cvl-icon name="lucideCheck" size="14" />
                    <cvl-permission-sentence [sentence]="sentence" [permissions]="entry.permissions" />
                  </li>
                }
              </ul>
            }
            <ul class="text-muted-foreground" aria-label="What it cannot do">
              @for (sentence of sheet.cannot; track sentence) {
                <li><cvl-icon name="lucideX" size="14" />{{ sentence }}</li>
              }
            </ul>
            @if (sheet.adds.length) {
              <p class="cvl-meta">Adds: {{ sheet.adds.join(' · ') }}.</p>
            }
            @if (installing.offerDiffers()) {
              <p class="cvl-meta">
                <span cvlBadge="warning">Differs</span> This package differs from the one you approved on another
                device.
              </p>
            }
            @if (entry.replaces) {
              <p class="cvl-meta"><span cvlBadge="warning">Replaces</span> an already-installed plugin with this id.</p>
            }
          </section>
        }
      }
    </div>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!installing.canInstall()" (click)="installing.install()">
        @if (installing.installing()) {
          {{ installing.isRegrant ? 'Enabling…' : 'Installing…' }}
        } @else {
          {{ verb }}
        }
      </button>
    </footer>
  `,
})
export class PluginInstallDialogComponent {
  protected readonly dialog = injectDialog();
  protected readonly installing = inject(PluginInstalling);
  protected readonly verb = this.installing.isRegrant ? 'Enable' : 'Install';
}
