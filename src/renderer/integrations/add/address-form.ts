import { ApplicationRef, Component, ElementRef, inject, input, viewChildren } from '@angular/core';
import { ScopeFieldComponent } from '../../parts/definitions/scope-field.ts';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import type { CustomAddress } from './custom-address.ts';

@Component({
  selector: 'cvl-address-form',
  imports: [Button, Field, Icon, IconButton, ScopeFieldComponent, TextInput, Tooltip],
  host: { class: 'grid gap-4' },
  template: `
    @let server = draft();
    <div class="grid grid-cols-2 gap-4">
      <cvl-field label="Name">
        <input
          cvlInput
          placeholder="Team notes"
          [value]="server.name()"
          (input)="server.name.set($any($event.target).value)"
        />
      </cvl-field>
      <cvl-scope-field
        inputId="add-scope"
        what="connector"
        [value]="server.scope()"
        (valueChange)="server.scope.set($event)"
      />
    </div>
    <cvl-field label="URL">
      <input
        cvlInput
        class="font-mono"
        placeholder="https://mcp.example.com/mcp"
        spellcheck="false"
        [value]="server.url()"
        (input)="server.url.set($any($event.target).value)"
      />
    </cvl-field>
    <div class="grid justify-items-start gap-1" role="group" aria-label="Headers">
      <span class="font-medium">Headers</span>
      @for (header of server.headers(); track $index) {
        <div class="cvl-header-row" data-item>
          <input
            #headerName
            cvlInput
            placeholder="Header name"
            aria-label="Header name"
            spellcheck="false"
            [value]="header.key"
            (input)="server.setHeader($index, { key: $any($event.target).value })"
          />
          <input
            cvlInput
            [placeholder]="valueHint"
            aria-label="Value"
            autocomplete="off"
            spellcheck="false"
            [value]="header.value"
            (input)="server.setHeader($index, { value: $any($event.target).value })"
          />
          <button
            cvlIconButton="lucideX"
            iconSize="14"
            [cvlTooltip]="'Remove ' + (header.key.trim() || 'this header')"
            (click)="remove($index)"
          ></button>
        </div>
      }
      <button cvlButton variant="ghost" size="sm" edge="start" (click)="add()">
        <cvl-icon name="lucidePlus" size="12" />Add header
      </button>
    </div>
  `,
})
export class AddressForm {
  readonly draft = input.required<CustomAddress>();
  readonly #app = inject(ApplicationRef);
  private readonly headerNames = viewChildren<ElementRef<HTMLElement>>('headerName');
  protected readonly valueHint = 'Value, or ${SECRET_NAME} to keep it in the keychain';

  protected add(): void {
    this.draft().headers.update((headers) => [...headers, { key: '', value: '' }]);
    this.#app.tick(); // at once, since the next key may already be the name's first
    this.headerNames().at(-1)!.nativeElement.focus();
  }

  protected remove(index: number): void {
    this.draft().headers.update((headers) => headers.filter((_, at) => at !== index));
  }
}
