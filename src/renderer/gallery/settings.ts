import { Component } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { Switch } from '../ui/controls/choices.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { TextInput } from '../ui/controls/input.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../ui/layout/settings.ts';

@Component({
  selector: 'cvl-gallery-settings',
  imports: [Button, IconButton, SettingsHeaderComponent, SettingsRow, SettingsSectionComponent, Switch, TextInput],
  host: { class: 'contents' },
  template: `
    <cvl-settings-header title="Files" description="Where pages and their attachments go.">
      <button cvlButton variant="outline">Open the folder</button>
    </cvl-settings-header>
    <cvl-settings-section title="Pages" description="How new pages are made and kept.">
      <button cvlIconButton="lucidePlus" small sectionActions edge="end" aria-label="Add"></button>
      <label cvlSettingsRow>
        <span>Folder lines<span class="cvl-hint">Show guide lines in the file tree.</span></span>
        <input type="checkbox" cvlSwitch checked />
      </label>
      <label cvlSettingsRow>Attachments<input cvlInput class="w-45" value="Beside the page" /></label>
    </cvl-settings-section>
    <cvl-settings-section title="Nothing to set" description="A header alone." />
  `,
})
export class SettingsGallery {}
