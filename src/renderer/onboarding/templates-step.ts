import { Component, computed, inject } from '@angular/core';
import type { TemplateIndexEntry } from '@corvelane/protocol';
import { InstallPreviewComponent } from '../parts/templates/install-preview.ts';
import { TemplateSettingsFieldsComponent } from '../parts/templates/template-settings-fields.ts';
import { TemplatesService } from '../parts/templates/templates-service.ts';
import { TemplatesUnavailableComponent } from '../parts/templates/templates-unavailable.ts';
import { Icon } from '../ui/icons/icon.ts';
import { COLLAPSIBLE } from '../ui/layout/collapsible.ts';
import { Panel } from '../ui/layout/panel.ts';
import { FirstTemplate } from './first-template.ts';
import { TemplateChoiceComponent } from './template-choice.ts';

/** The catalogue to pick one template from, then what it asks, then all that it would bring. */
@Component({
  selector: 'cvl-templates-step',
  imports: [
    COLLAPSIBLE,
    Icon,
    InstallPreviewComponent,
    Panel,
    TemplateChoiceComponent,
    TemplateSettingsFieldsComponent,
    TemplatesUnavailableComponent,
  ],
  host: { class: 'cvl-ask', 'data-wide': '' },
  template: `
    @if (shown(); as entry) {
      <h1>{{ entry.name }}</h1>
      @if (chosen.plan(); as plan) {
        @if (chosen.view() === 'plan') {
          <p class="cvl-lead">This is what it brings when your workspace is set up.</p>
          <h2 class="sr-only">What the install writes</h2>
          <div cvlPanel class="cvl-answer"><cvl-install-preview [preview]="plan" [(switches)]="chosen.switches" /></div>
        }
      }
      @if (chosen.view() === 'asks' && chosen.settings(); as settings) {
        <div cvlPanel class="cvl-answer">
          <cvl-template-settings-fields
            [asks]="entry.asks"
            [destination]="entry.destination"
            [settings]="settings"
            (settingsChange)="chosen.settings.set($event)"
          />
        </div>
      }
    } @else {
      <h1>Pick a template</h1>
      @if (templates.index()) {
        <div class="cvl-shelf">
          @for (entry of templates.featured(); track entry.id) {
            <cvl-template-choice [entry]="entry" [selected]="isSelected(entry)" (picked)="pick($event)" />
          }
        </div>
        <section cvlCollapsible>
          <button cvlCollapsibleTrigger class="cvl-hint">
            <cvl-icon name="lucideChevronRight" size="12" />See all
          </button>
          <div cvlCollapsibleContent>
            @for (group of templates.categories(); track group.category) {
              <section class="cvl-shelf" [attr.aria-label]="group.label">
                <h2>{{ group.label }}</h2>
                @for (entry of group.entries; track entry.id) {
                  <cvl-template-choice [entry]="entry" [selected]="isSelected(entry)" (picked)="pick($event)" />
                }
              </section>
            }
          </div>
        </section>
      } @else if (templates.error()) {
        <cvl-templates-unavailable />
      } @else {
        <p class="cvl-lead flex items-center gap-2" role="status"><i class="cvl-spinner"></i>Loading templates…</p>
      }
    }
  `,
})
export class TemplatesStepComponent {
  protected readonly templates = inject(TemplatesService);
  protected readonly chosen = inject(FirstTemplate);
  protected readonly shown = computed(() => (this.chosen.view() === 'pick' ? null : this.chosen.entry()));

  protected isSelected({ id }: TemplateIndexEntry): boolean {
    return this.chosen.entry()?.id === id;
  }

  protected pick(entry: TemplateIndexEntry): void {
    this.chosen.choose(this.isSelected(entry) ? null : entry);
  }
}
