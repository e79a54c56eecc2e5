import { Component, computed, input } from '@angular/core';
import { sentenceDomainParts } from '@corvelane/protocol/model/plugins/permission-sentences';
import type { PluginPermissions } from '@corvelane/protocol/model/plugins/plugin-permissions';

/** One thing that a plugin can do; the addresses that it can reach stand out. */
@Component({
  selector: 'cvl-permission-sentence',
  template: `
    <!-- prettier-ignore -->
    @for (part of parts(); track $index) {@if (part.domain) {<code>{{ part.text }}</code>} @else {<span [class.sr-only]="part.text.trim() === ','">{{ part.text }}</span>}}
  `,
})
export class PermissionSentence {
  readonly sentence = input.required<string>();
  readonly permissions = input<PluginPermissions>();
  protected readonly parts = computed(() => {
    const { domains = [], localAddresses = [] } = this.permissions()?.network ?? {};
    return sentenceDomainParts(this.sentence(), [...domains, ...localAddresses]);
  });
}
