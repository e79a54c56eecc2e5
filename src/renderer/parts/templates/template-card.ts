/*
 * Shows one template as a button that leads to its page, with an optional cover image and a mark
 * for its state. The entry gives the id, and TemplatesService answers for that id whether it is
 * installed and whether a newer version exists. The body shows its icon only when there is no
 * cover.
 */
import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import type { TemplateIndexEntry } from '@corvelane/protocol';
import { TEMPLATE_IMAGE_ORIGIN } from '@corvelane/protocol/model/paths/asset-urls';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Badge } from '../../ui/status/badge.ts';
import { TemplateCardBodyComponent } from './template-card-body.ts';
import { TemplatesService } from './templates-service.ts';

/** Opens the page of a template. */
@Component({
  selector: 'cvl-template-card',
  imports: [Badge, TemplateCardBodyComponent],
  host: { '[attr.data-fill]': "fill() ? '' : null" },
  template: `
    <button type="button" class="cvl-card cvl-template" (click)="open()">
      @if (cover(); as cover) {
        <img class="cvl-cover" alt="" [src]="cover" />
      }
      <cvl-template-card-body [entry]="entry()" [icon]="!cover()">
        @if (newer(); as version) {
          <span cvlBadge="accent">Version {{ version }} available</span>
        } @else if (installed()) {
          <span cvlBadge>Installed</span>
        }
      </cvl-template-card-body>
    </button>
  `,
})
export class TemplateCardComponent {
  readonly entry = input.required<TemplateIndexEntry>();
  /** As wide as its place; otherwise all in a row are equally wide. */
  readonly fill = input(false, { transform: booleanAttribute });
  readonly #templates = inject(TemplatesService);
  readonly #ui = inject(UiStateService);

  /**
   * An entry without a cover gives a falsy value, so the template leaves out the image and lets
   * the icon stand in.
   */
  protected readonly cover = computed(() => {
    const { cover } = this.entry();
    return cover && `${TEMPLATE_IMAGE_ORIGIN}/${cover}`;
  });
  protected readonly installed = computed(() => this.#templates.installed(this.entry().id));
  /**
   * Gives the version to offer, if there is one. The template asks this before installed, so an
   * installed template with an update shows the version and not the plain mark.
   */
  protected readonly newer = computed(() => this.#templates.newerAvailable(this.entry().id));

  protected open(): void {
    void this.#ui.goTemplate(this.entry().id);
  }
}
