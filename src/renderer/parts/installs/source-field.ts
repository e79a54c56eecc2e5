import { Component, input } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import type { SourceLookUp } from './source-look-up.ts';

/** Where packages come from; what explains it stands inside. */
@Component({
  selector: 'cvl-source-field',
  host: { class: 'cvl-field' },
  imports: [Button, TextInput],
  template: `
    <label for="package-source">Source</label>
    <div class="flex gap-2">
      <input
        cvlInput
        id="package-source"
        class="min-w-0 flex-1 font-mono"
        spellcheck="false"
        autocapitalize="off"
        aria-describedby="package-source-hint"
        placeholder="Paste a GitHub or GitLab URL"
        [value]="lookUp().source()"
        (input)="lookUp().setSource($any($event.target).value)"
        (keydown.enter)="lookUp().preview()"
      />
      <button cvlButton variant="outline" [disabled]="!lookUp().canLook()" (click)="lookUp().preview()">
        {{ lookUp().looking() ? 'Looking…' : 'Look up' }}
      </button>
      <button cvlButton variant="ghost" (click)="lookUp().browse()">Browse…</button>
    </div>
    <span class="cvl-hint" id="package-source-hint">{{ hint() }}</span>
  `,
})
export class SourceField {
  readonly lookUp = input.required<SourceLookUp>();
  readonly hint = input.required<string>();
}
