import { Component } from '@angular/core';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent } from '../../ui/layout/settings.ts';
import { WorkspaceUsageComponent } from './workspace-usage.ts';
import { YourPlansComponent } from './your-plans.ts';

@Component({
  selector: 'cvl-usage',
  imports: [SettingsHeaderComponent, WorkspaceUsageComponent, YourPlansComponent],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header
      title="Usage"
      description="What is left on your plans, and what agents in this workspace have used."
    />
    <h2 #plans class="font-semibold" tabindex="-1">Your plans</h2>
    <cvl-your-plans />
    <cvl-workspace-usage (noPlans)="plans.focus()" />
  `,
})
export class UsageComponent {}
