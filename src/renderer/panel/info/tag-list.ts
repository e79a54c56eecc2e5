import { Component, inject, input } from '@angular/core';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { EntryField } from './in-place.ts';
import type { PageFacts } from './page-facts.ts';

@Component({
  selector: 'cvl-tag-list',
  imports: [EntryField, Icon, Tooltip],
  host: { class: 'flex flex-wrap items-center gap-1' },
  template: `
    @for (tag of facts().tags(); track tag) {
      <span class="cvl-chip">
        <button cvlTooltip="Show every page with this tag" (click)="ui.browseTag(tag)">#{{ tag }}</button>
        <button [cvlTooltip]="'Remove tag ' + tag" (click)="remove(tag)"><cvl-icon name="lucideX" size="12" /></button>
      </span>
    }
    <input
      class="cvl-panel-entry"
      placeholder="+ tag"
      aria-label="Add tag"
      autocomplete="off"
      (cvlEntry)="add($event)"
    />
  `,
})
export class TagList {
  readonly facts = input.required<PageFacts>();
  protected readonly ui = inject(UiStateService);

  protected add(typed: string): void {
    const tag = typed.replace(/^#/, '');
    const facts = this.facts();
    void facts.change(() => (tag && !facts.tags().includes(tag) ? { tags: [...facts.tags(), tag] } : null));
  }

  protected remove(tag: string): void {
    const facts = this.facts();
    void facts.change(() => {
      const left = facts.tags().filter((other) => other !== tag);
      return { tags: left.length ? left : null };
    });
  }
}
