/*
 * Draws the inside of a template card from one index entry: icon, name, summary and the logos of
 * the connectors it needs. It holds no state and handles no clicks; a parent can place its own
 * mark after the logos.
 */
import { booleanAttribute, Component, computed, input } from '@angular/core';
import type { TemplateIndexEntry } from '@corvelane/protocol';
import { Icon } from '../../ui/icons/icon.ts';
import { ConnectorLogoComponent } from '../connectors/connector-logo.ts';
import { templateIconName } from './catalogue.ts';
import { catalogConnector } from './template-connectors.ts';

/** What a template is, in a few lines. A mark of its state may stand inside. */
@Component({
  selector: 'cvl-template-card-body',
  imports: [ConnectorLogoComponent, Icon],
  host: { class: 'cvl-template-body' },
  template: `
    @if (icon()) {
      <span class="cvl-avatar" data-size="md"><cvl-icon [name]="iconName()" /></span>
    }
    <b class="cvl-label" [title]="entry().name">{{ entry().name }}</b>
    <span class="cvl-template-summary">{{ entry().summary }}</span>
    <span class="cvl-template-marks">
      @for (need of needs(); track need.id) {
        <cvl-connector-logo size="xs" [logo]="need.logo" [name]="need.name" [title]="need.name" />
      }
      <span class="flex-1"></span>
      <ng-content />
    </span>
  `,
})
export class TemplateCardBodyComponent {
  readonly entry = input.required<TemplateIndexEntry>();
  /**
   * On unless told otherwise. Through booleanAttribute, a bare attribute counts as true and the
   * text "false" as false.
   */
  readonly icon = input(true, { transform: booleanAttribute });
  protected readonly iconName = computed(() => templateIconName(this.entry().icon));
  /**
   * map also passes an index and the array, which catalogConnector ignores because it takes a
   * single parameter.
   */
  protected readonly needs = computed(() => this.entry().needs.map(catalogConnector));
}
