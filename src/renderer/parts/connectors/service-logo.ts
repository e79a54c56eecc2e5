import { Component, computed, input } from '@angular/core';
import { catalogEntry } from './catalog/connector-catalog.ts';
import { ConnectorLogoComponent } from './connector-logo.ts';

/** The small logo of a connector, for screens that do not know the catalogue: best drawn with `@defer`. */
@Component({
  selector: 'cvl-service-logo',
  imports: [ConnectorLogoComponent],
  host: { class: 'contents' },
  template: `<cvl-connector-logo size="xs" [logo]="logo()" [name]="name()" />`,
})
export class ServiceLogo {
  readonly name = input.required<string>();
  /** The entry of the catalogue that it was made from. */
  readonly catalog = input<string>();
  protected readonly logo = computed(() => catalogEntry(this.catalog())?.logo);
}
