import { Component, computed, inject, input } from '@angular/core';
import { DomSanitizer } from '@angular/platform-browser';
import { ownEntry } from '@corvelane/protocol';
import { BRAND_LOGOS } from '../../generated/brand-logos.ts';
import type { CatalogLogo } from './catalog/catalog-entry.ts';

/** Sides of the tile and of what it shows, and the letter's size, in pixels. */
export const LOGO_SIZES = {
  xs: { tile: 16, letter: 9, drawing: 12 },
  sm: { tile: 32, letter: 13, drawing: 18 },
  md: { tile: 40, letter: 15, drawing: 22 },
  lg: { tile: 64, letter: 24, drawing: 36 },
};

export function logoTint(logo: CatalogLogo | undefined): string | undefined {
  return logo?.hex && `#${logo.hex.replace(/^#/, '')}`;
}

const DRAWN_IDS = /(?<= id="|url\(#|href="#)[^")]+/g;
let drawn = 0;

/** A service's logo on a tile, or the first letter of its name. */
@Component({
  selector: 'cvl-connector-logo',
  host: {
    class: 'cvl-connector-logo',
    '[attr.data-size]': 'size()',
    '[style.--tile.px]': 'sizes().tile',
    '[style.font-size.px]': 'sizes().letter',
    '[style.color]': 'tint()',
    '[attr.data-plain]': "iconifyLogo() || asset() || tint() ? null : ''",
  },
  template: `
    @if (iconifyLogo()) {
      <svg
        aria-hidden="true"
        [attr.width]="sizes().drawing"
        [attr.height]="sizes().drawing"
        [attr.viewBox]="iconifyViewBox()"
        [innerHTML]="iconifyBody()"
      ></svg>
    } @else if (asset(); as image) {
      <img [src]="image" [alt]="name()" [width]="sizes().drawing" [height]="sizes().drawing" />
    } @else {
      {{ initial() }}
    }
  `,
})
export class ConnectorLogoComponent {
  readonly logo = input<CatalogLogo>();
  readonly name = input.required<string>();
  readonly size = input<keyof typeof LOGO_SIZES>('md');
  readonly #sanitizer = inject(DomSanitizer);

  protected readonly sizes = computed(() => LOGO_SIZES[this.size()]);
  protected readonly tint = computed(() => logoTint(this.logo()));
  protected readonly asset = computed(() => this.logo()?.asset);
  protected readonly initial = computed(() => this.name().trim().match(/^./u)?.[0].toUpperCase() ?? '?');
  protected readonly iconifyLogo = computed(() => ownEntry(BRAND_LOGOS, this.logo()?.iconify ?? ''));
  protected readonly iconifyViewBox = computed(() => this.iconifyLogo()?.viewBox);
  protected readonly iconifyBody = computed(() => {
    // Copies of a drawing must not share their gradients, which go with the first copy when it is hidden.
    const copy = ++drawn;
    const body = this.iconifyLogo()?.body.replace(DRAWN_IDS, (id) => `${id}-${copy}`);
    return this.#sanitizer.bypassSecurityTrustHtml(body ?? ''); // drawn when the application was built
  });
}
