import { Component } from '@angular/core';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent } from '../../ui/layout/settings.ts';
import { YourPlansComponent } from './your-plans.ts';

@Component({
  selector: 'cvl-usage',
  imports: [SettingsHeaderComponent, YourPlansComponent],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Usage" description="What is left on your plans." />
    <cvl-your-plans />
  `,
})
export class UsageComponent {}
