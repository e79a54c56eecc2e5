import { Component } from '@angular/core';
import { CONNECTOR_CATALOG } from '../parts/connectors/catalog/connector-catalog.ts';
import { ConnectorLogoComponent, LOGO_SIZES } from '../parts/connectors/connector-logo.ts';

@Component({
  selector: 'cvl-gallery-services',
  imports: [ConnectorLogoComponent],
  host: { class: 'contents' },
  template: `
    <div class="flex flex-wrap items-center gap-3">
      @for (service of services; track service.id) {
        <cvl-connector-logo [logo]="service.logo" [name]="service.name" [title]="service.name" />
      }
    </div>
    <div class="flex flex-wrap items-center gap-3">
      @for (size of sizes; track size) {
        <cvl-connector-logo [logo]="services[0]!.logo" name="Notion" [size]="size" />
        <cvl-connector-logo name="Own server" [size]="size" />
      }
    </div>
  `,
})
export class ServicesSection {
  protected readonly services = CONNECTOR_CATALOG;
  protected readonly sizes = Object.keys(LOGO_SIZES) as (keyof typeof LOGO_SIZES)[];
}
