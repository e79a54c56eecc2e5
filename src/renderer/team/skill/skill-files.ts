import { booleanAttribute, Component, input, output } from '@angular/core';
import { takeChosen } from '../../ui/behaviour/outside-files.ts';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import type { SkillFileRow } from './skill-form.ts';

/** The files of a skill beside its own page. */
@Component({
  selector: 'cvl-skill-files',
  imports: [Badge, Button, Icon, Tooltip],
  host: { class: 'cvl-form-files', role: 'group', 'aria-label': 'Files' },
  template: `
    <header>
      <h2 class="flex-1 font-semibold">Files</h2>
      @if (!readOnly()) {
        <button cvlButton variant="ghost" size="sm" edge="end" (click)="chooser.click()">
          <cvl-icon name="lucidePlus" size="12" />Add files
        </button>
        <input #chooser type="file" multiple hidden aria-label="Add files to this skill" (change)="pick(chooser)" />
      }
    </header>
    @if (rows().length) {
      <ul>
        @for (row of rows(); track row.path ?? 'new ' + row.file) {
          <li>
            <cvl-icon [name]="row.icon" size="14" [style.color]="row.color" />
            @if (row.path !== null && !readOnly()) {
              <button class="cvl-link truncate" (click)="opened.emit(row.path)">{{ row.title }}</button>
            } @else {
              <span class="truncate">{{ row.title }}</span>
            }
            @if (row.path === null) {
              <span cvlBadge>new</span>
              @if (row.replaces) {
                <span cvlBadge>replaces</span>
              }
            }
            @if (!readOnly()) {
              <button
                cvlButton
                variant="ghost"
                size="icon-xs"
                edge="end"
                class="ms-auto"
                [attr.aria-label]="'Remove ' + row.title"
                [cvlTooltip]="row.path === null ? 'Do not add this file' : 'Remove this file when you save'"
                (click)="removed.emit(row)"
              >
                <cvl-icon name="lucideX" size="12" />
              </button>
            }
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-meta">No files added.</p>
    }
  `,
})
export class SkillFilesComponent {
  readonly rows = input.required<readonly SkillFileRow[]>();
  readonly readOnly = input(false, { transform: booleanAttribute });
  readonly picked = output<File[]>();
  readonly removed = output<SkillFileRow>();
  readonly opened = output<string>();

  protected pick(chooser: HTMLInputElement): void {
    const files = takeChosen(chooser);
    if (files.length) this.picked.emit(files);
  }
}
