import { Component, signal } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { Checkbox, Choice, Radio, RadioGroup, Switch } from '../ui/controls/choices.ts';
import { Segments } from '../ui/controls/segments.ts';

@Component({
  selector: 'cvl-gallery-choices',
  imports: [Button, Checkbox, Choice, Radio, RadioGroup, Segments, Switch],
  host: { class: 'contents' },
  template: `
    <div class="grid grid-cols-[74px_1fr] items-center gap-y-4">
      <span class="text-meta text-muted-foreground">Checkbox</span>
      <span class="flex gap-3.5">
        <input type="checkbox" cvlCheckbox aria-label="Off" />
        <input type="checkbox" cvlCheckbox aria-label="Off, hover" data-shown="hover" />
        <input type="checkbox" cvlCheckbox aria-label="Off, focus" data-shown="focus-visible" />
        <input type="checkbox" cvlCheckbox aria-label="On" checked />
        <input type="checkbox" cvlCheckbox aria-label="Some" [indeterminate]="true" />
        <input type="checkbox" cvlCheckbox aria-label="On, disabled" checked disabled />
      </span>
      <span class="text-meta text-muted-foreground">Radio</span>
      <span class="flex gap-3.5" role="radiogroup" aria-label="Radio">
        <input type="radio" name="state" cvlRadio aria-label="Off" />
        <input type="radio" name="state" cvlRadio aria-label="Off, hover" data-shown="hover" />
        <input type="radio" name="state" cvlRadio aria-label="Off, focus" data-shown="focus-visible" />
        <input type="radio" name="state" cvlRadio aria-label="On" checked />
        <input type="radio" name="state" cvlRadio aria-label="Off, disabled" disabled />
      </span>
      <span class="text-meta text-muted-foreground">Switch</span>
      <span class="flex gap-2">
        <input type="checkbox" cvlSwitch aria-label="Off" />
        <input type="checkbox" cvlSwitch aria-label="On" checked />
        <input type="checkbox" cvlSwitch aria-label="On, focus" checked data-shown="focus-visible" />
        <input type="checkbox" cvlSwitch aria-label="On, disabled" checked disabled />
      </span>
    </div>
    <div><cvl-segments label="Permission" [options]="permissions" [(value)]="permission" /></div>
    <div cvlRadioGroup aria-label="Shared with">
      <label cvlChoice>
        <input type="radio" name="scope" cvlRadio checked />
        <span>Everyone in this workspace</span>
        <span class="cvl-hint">Teammates can use it and change it.</span>
      </label>
      <label cvlChoice>
        <input type="radio" name="scope" cvlRadio />
        <span>Only me</span>
        <span class="cvl-hint">In every workspace you open.</span>
      </label>
    </div>
    <span class="cvl-stepper">
      <button cvlButton variant="ghost" size="icon-xs" aria-label="Smaller text">−</button>
      16 px
      <button cvlButton variant="ghost" size="icon-xs" aria-label="Larger text">+</button>
    </span>
  `,
})
export class ChoicesSection {
  protected readonly permission = signal('ask');
  protected readonly permissions = [
    { value: 'allow', label: 'Always allow' },
    { value: 'ask', label: 'Needs approval' },
    { value: 'block', label: 'Blocked' },
  ];
}
