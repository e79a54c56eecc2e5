import { Component } from '@angular/core';
import { Field } from '../ui/controls/field.ts';
import { Icon } from '../ui/icons/icon.ts';
import { GhostInput, TextInput } from '../ui/controls/input.ts';

@Component({
  selector: 'cvl-gallery-fields',
  imports: [Field, GhostInput, Icon, TextInput],
  host: { class: 'grid grid-cols-5 gap-4' },
  template: `
    <cvl-field label="Name" hint="As the team will call it."><input cvlInput value="Scout" /></cvl-field>
    <cvl-field label="Name, hover"><input cvlInput placeholder="A short name" data-shown="hover" /></cvl-field>
    <cvl-field label="Name, focus"><input cvlInput value="Scout" data-shown="focus focus-visible" /></cvl-field>
    <cvl-field label="Name, disabled"><input cvlInput value="Scout" disabled /></cvl-field>
    <cvl-field label="Name, error" error="Quill is taken."><input cvlInput value="Quill" /></cvl-field>
    <cvl-field label="Without a frame"><input cvlGhostInput value="Launch plan" /></cvl-field>
    <cvl-field label="Without a frame, hover">
      <input cvlGhostInput value="Launch plan" data-shown="hover" />
    </cvl-field>
    <cvl-field label="At the first start"><input cvlInput cvlInputSize="lg" value="Mara" /></cvl-field>
    <cvl-field label="Notes for agents" class="col-span-2">
      <textarea cvlInput rows="2" placeholder="What every agent writing here should know…"></textarea>
    </cvl-field>
    <label class="cvl-search-box">
      <cvl-icon name="lucideSearch" size="14" />
      <input cvlInput placeholder="Search integrations…" aria-label="Search integrations" />
    </label>
  `,
})
export class FieldsSection {}
