import { Component, Directive, input } from '@angular/core';
import { Panel } from './panel.ts';

/** A group of settings with its name, in a card of its own. */
@Component({
  selector: 'cvl-settings-section',
  hostDirectives: [Panel],
  template: `
    @if (title()) {
      <header class="flex flex-wrap items-center justify-between gap-x-6 gap-y-2">
        <div class="flex-[1_1_10rem]">
          <h2 class="font-semibold">{{ title() }}</h2>
          @if (description()) {
            <p class="text-meta text-muted-foreground">{{ description() }}</p>
          }
        </div>
        <ng-content select="[sectionActions]" />
      </header>
    }
    <div [class]="title() ? 'mt-4 empty:hidden' : 'empty:hidden'"><ng-content /></div>
  `,
})
export class SettingsSectionComponent {
  readonly title = input<string>();
  readonly description = input<string>();
}

/** One setting: what it is at the left, its control at the right. */
@Directive({ selector: '[cvlSettingsRow]', host: { class: 'cvl-settings-row' } })
export class SettingsRow {}

/** The heading of a settings page. */
@Component({
  selector: 'cvl-settings-header',
  host: { class: 'mb-2 flex flex-wrap items-center justify-between gap-x-6 gap-y-2' },
  template: `
    <div>
      <h1 class="font-heading text-heading font-semibold tracking-tight">{{ title() }}</h1>
      @if (description()) {
        <p class="text-muted-foreground">{{ description() }}</p>
      }
    </div>
    <ng-content />
  `,
})
export class SettingsHeaderComponent {
  readonly title = input.required<string>();
  readonly description = input<string>();
}
