import { Component, inject } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Checkbox } from '../../ui/controls/choices.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { counted } from '../../ui/format/counted.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { COLLAPSIBLE } from '../../ui/layout/collapsible.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Badge } from '../../ui/status/badge.ts';
import { SkillImporting } from './skill-importing.ts';
import { SkillReaderComponent } from './skill-reader.ts';
import { SKILLS_DIRECTORY_NAME } from './suggested-skills.ts';

/** Where a skill is that the dialog opens at once. */
export interface SkillImportContext {
  readonly source: string;
  readonly name: string;
}

const compact = new Intl.NumberFormat('en', { notation: 'compact' });

/** Brings skills from a directory, a repository or a folder of this computer. It answers how many were installed. */
@Component({
  selector: 'cvl-skill-import-dialog',
  imports: [Badge, Button, Checkbox, COLLAPSIBLE, DIALOG, Icon, Panel, SkillReaderComponent, TextInput],
  providers: [SkillImporting],
  template: `
    <h2 cvlDialogTitle class="flex items-center gap-2">
      <cvl-icon class="text-muted-foreground" name="lucideDownload" />Import a skill
    </h2>
    <div class="mt-4 grid grid-cols-1 gap-4">
      @if (importing.isReading()) {
        <cvl-skill-reader />
      } @else {
        <div class="cvl-field">
          <label for="skill-source">Find a skill</label>
          <div class="flex gap-2">
            <input
              cvlInput
              id="skill-source"
              class="min-w-0 flex-1 font-mono"
              spellcheck="false"
              autocapitalize="off"
              aria-describedby="skill-source-hint"
              [placeholder]="'Search ' + directory + ', or paste a URL'"
              [value]="importing.source()"
              (input)="importing.setSource($any($event.target).value)"
              (keydown.enter)="importing.lookUp()"
            />
            <button cvlButton variant="secondary" [disabled]="!importing.canLookUp()" (click)="importing.lookUp()">
              @if (importing.previewing()) {
                Reading the source…
              } @else if (importing.searching()) {
                Searching…
              } @else {
                {{ importing.isSearch() ? 'Search' : 'Look up' }}
              }
            </button>
            <button cvlButton variant="outline" (click)="importing.browse()">Browse…</button>
          </div>
          <span class="cvl-hint" id="skill-source-hint">
            Type a name to search {{ directory }}, or paste a repository URL, skill URL or install command.
          </span>
        </div>
        <section cvlCollapsible>
          <button cvlCollapsibleTrigger class="cvl-meta">
            <cvl-icon name="lucideChevronRight" size="12" />Supported formats
          </button>
          <p cvlCollapsibleContent class="cvl-meta">owner/repo, owner/repo&#64;skill, or #ref for a branch or tag.</p>
        </section>
      }
      @if (importing.error(); as error) {
        <p class="text-destructive" role="alert">{{ error }}</p>
      }
      @if (!importing.isReading()) {
        @if (importing.suggested(); as suggested) {
          @if (suggested.length) {
            <section aria-labelledby="suggested-skills">
              <h3 class="cvl-section-label" id="suggested-skills">Suggested</h3>
              <ul cvlPanel="flush" class="cvl-import-rows">
                @for (skill of suggested; track skill.key) {
                  <li>
                    <div>
                      <button class="cvl-opener" (click)="importing.openOn({ source: skill.source, name: skill.key })">
                        {{ skill.key }}
                      </button>
                      <p class="cvl-meta truncate">{{ skill.description }}</p>
                    </div>
                  </li>
                }
              </ul>
            </section>
          }
        }
        @if (importing.results(); as results) {
          @if (results.length) {
            <ul cvlPanel="flush" class="cvl-import-rows" aria-label="Skills found">
              @for (result of results; track result.source) {
                <li>
                  <div>
                    <p>
                      <button class="cvl-opener" (click)="importing.choose(result.source)">{{ result.key }}</button>
                      @if (importing.isInstalled(result.key)) {
                        <span cvlBadge>Installed</span>
                      }
                    </p>
                    <p class="cvl-meta truncate">{{ result.repository }}</p>
                  </div>
                  <span class="cvl-list-meta">{{ installs(result.installs) }} installs</span>
                </li>
              }
            </ul>
          } @else {
            <p class="cvl-meta" role="status">Nothing on {{ directory }} matches that.</p>
          }
        }
        @if (importing.found().length) {
          <ul cvlPanel="flush" class="cvl-import-rows" aria-label="Skills of this source">
            @for (skill of importing.found(); track skill.key) {
              <li>
                <input
                  cvlCheckbox
                  type="checkbox"
                  [attr.aria-label]="'Select ' + skill.name"
                  [checked]="importing.chosen().includes(skill.key)"
                  (change)="importing.toggle(skill.key, $any($event.target).checked)"
                />
                <div>
                  <p>
                    <button class="cvl-opener" (click)="importing.show(skill)">{{ skill.name }}</button>
                    <code>/{{ skill.key }}</code>
                    @if (skill.replaces) {
                      <span cvlBadge="warning">replaces</span>
                    }
                  </p>
                  <p class="cvl-meta truncate">{{ skill.description }}</p>
                </div>
                <span class="cvl-list-meta">
                  {{ skill.files.length }} {{ skill.files.length === 1 ? 'file' : 'files' }}
                </span>
              </li>
            }
          </ul>
        }
      }
    </div>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!importing.canInstall()" (click)="install()">
        @if (importing.installing()) {
          Installing…
        } @else {
          {{ importing.installKeys().length > 1 ? 'Install ' + importing.installKeys().length + ' skills' : 'Install' }}
        }
      </button>
    </footer>
  `,
})
export class SkillImportDialogComponent {
  protected readonly dialog = injectDialog<SkillImportContext | null, number>();
  protected readonly importing = inject(SkillImporting);
  readonly #toast = inject(ToastService);
  protected readonly directory = SKILLS_DIRECTORY_NAME;

  constructor() {
    const { context } = this.dialog;
    if (context?.source && context.name) void this.importing.openOn(context);
  }

  protected readonly installs = (count: number): string => compact.format(count);

  protected async install(): Promise<void> {
    const count = await this.importing.install();
    if (count === null) return;
    this.#toast.success(`Installed ${counted(count, 'skill')}.`);
    this.dialog.close(count);
  }
}
