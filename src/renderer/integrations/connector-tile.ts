/*
 * Draws one catalogue entry as a button with its logo, its name and sometimes a badge. The status
 * input decides the badge, the tooltip and whether a click reaches the parent through activate. A
 * tile whose status is 'soon' stays visible but leaves the tab order and swallows clicks.
 */
import { Component, computed, input, output } from '@angular/core';
import type { CatalogEntry } from '../parts/connectors/catalog/catalog-entry.ts';
import { ConnectorLogoComponent } from '../parts/connectors/connector-logo.ts';
import { type CatalogTileStatus, expiredSentence } from '../parts/connectors/connector-status.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { Badge, type BadgeTone } from '../ui/status/badge.ts';

/**
 * A status without an entry here gets no badge.
 */
const TILE_BADGES: Readonly<Partial<Record<NonNullable<CatalogTileStatus>, { label: string; tone: BadgeTone }>>> = {
  connected: { label: 'Connected', tone: 'success' },
  'needs-reconnect': { label: 'Needs reconnecting', tone: 'warning' },
  soon: { label: 'Soon', tone: 'soft' },
};

/** A service of the catalogue. The room for its badge is kept free, so that all tiles are equally high. */
@Component({
  selector: 'cvl-connector-tile',
  imports: [Badge, ConnectorLogoComponent, Tooltip],
  template: `
    <button
      class="cvl-service"
      [cvlTooltip]="tooltip()"
      [attr.aria-disabled]="isSoon() || null"
      [attr.tabindex]="isSoon() ? -1 : null"
      (click)="onClick()"
    >
      <cvl-connector-logo size="lg" aria-hidden="true" [logo]="entry().logo" [name]="entry().name" />
      <b>{{ entry().name }}</b>
      @if (badge(); as badge) {
        <span [cvlBadge]="badge.tone">{{ badge.label }}</span>
      }
    </button>
  `,
})
export class ConnectorTileComponent {
  readonly entry = input.required<CatalogEntry>();
  readonly status = input.required<CatalogTileStatus>();
  readonly activate = output();

  /**
   * The template turns this into aria-disabled, which does not stop clicks, so onClick has to
   * check it as well.
   */
  protected readonly isSoon = computed(() => this.status() === 'soon');
  /**
   * A missing status is looked up as 'set-up', which has no entry: the result is undefined and the
   * template leaves the badge out.
   */
  protected readonly badge = computed(() => TILE_BADGES[this.status() ?? 'set-up']);
  /**
   * Only 'needs-reconnect' adds a sentence, chosen by the way the service signs in; a connected
   * tile shows the bare name.
   */
  protected readonly tooltip = computed(() => {
    const { name, auth } = this.entry();
    if (this.isSoon()) return `${name}: not available yet`;
    return this.status() === 'needs-reconnect' ? `${name}: ${expiredSentence(auth)}` : name;
  });

  protected onClick(): void {
    if (!this.isSoon()) this.activate.emit();
  }
}
