/*
 * Shows what a template install would do, from a preview that the parent passes in: files and
 * other items by kind, schedules, connector grants and permissions. It installs nothing itself.
 * The one thing a person can change here is whether a schedule starts, and that goes back to the
 * parent through the two-way switches model. Whether AI is connected comes from TemplatesService
 * and changes only the sentence above the schedules.
 */
import { Component, computed, inject, input, model } from '@angular/core';
import type { TemplateInstallPreview, TemplateSchedule } from '@corvelane/protocol';
import { ConnectorLogoComponent } from '../connectors/connector-logo.ts';
import { catalogConnector } from './template-connectors.ts';
import { TemplatesService } from './templates-service.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Badge } from '../../ui/status/badge.ts';
import { scheduleSwitchKey, writeGroups } from './install-writes.ts';

/** All that an install would write, start and allow. */
@Component({
  selector: 'cvl-install-preview',
  imports: [Badge, ConnectorLogoComponent, Icon, Switch],
  template: `
    <div class="cvl-writes" tabindex="0" role="group" aria-label="What the install writes">
      @for (group of groups(); track group.kind) {
        <section>
          <h3>{{ group.label }}</h3>
          <ul>
            @for (write of group.writes; track write.target) {
              <li>
                <cvl-icon size="14" [name]="group.icon" />
                <span class="cvl-label" [title]="write.target">{{ write.target }}</span>
                @switch (write.outcome) {
                  @case ('new') {
                    <span cvlBadge="outline">New</span>
                  }
                  @case ('keeps') {
                    <span cvlBadge>Keeps yours</span>
                  }
                  @case ('renamed') {
                    <span cvlBadge="warning">Added as {{ write.as }}</span>
                  }
                }
              </li>
            }
          </ul>
        </section>
      }
    </div>
    <p class="cvl-promise"><cvl-icon name="lucideShield" size="14" />Nothing is ever replaced.</p>
    @if (preview().schedules.length) {
      <section>
        <p>
          @if (templates.aiConnected()) {
            These start on this computer after install. Turn any off to start it later from the agent's page.
          } @else {
            These start on this computer once AI is connected.
          }
        </p>
        @for (schedule of preview().schedules; track keyOf(schedule)) {
          <label class="cvl-settings-row">
            <span>{{ schedule.name }}<span class="cvl-hint">{{ schedule.scheduleLabel }}</span></span>
            <input
              type="checkbox"
              cvlSwitch
              [attr.aria-label]="schedule.name"
              [checked]="switches()[keyOf(schedule)] !== false"
              (change)="turn(schedule, $any($event.target).checked)"
            />
          </label>
        }
      </section>
    }
    @if (grants().length) {
      <section>
        <p>Connectors the agents may use.</p>
        @for (grant of grants(); track $index) {
          <div class="cvl-settings-row">
            <span class="flex items-center gap-2">
              <cvl-connector-logo
                size="xs"
                aria-hidden="true"
                [logo]="grant.connector.logo"
                [name]="grant.connector.name"
              />
              {{ grant.connector.name }} for {{ grant.agent }}
            </span>
            @if (!grant.connected) {
              <span cvlBadge="warning">Connect first</span>
            } @else {
              <span cvlBadge>{{ grant.mode === 'read' ? 'Reads' : 'Changes' }}</span>
            }
          </div>
        }
      </section>
    }
    @if (preview().allows.length) {
      <section>
        <p>What it may do.</p>
        <ul class="cvl-allows">
          @for (sentence of preview().allows; track $index) {
            <li>{{ sentence }}</li>
          }
        </ul>
      </section>
    }
  `,
})
export class InstallPreviewComponent {
  readonly preview = input.required<TemplateInstallPreview>();
  /**
   * Holds what was chosen for each schedule, under the key from scheduleSwitchKey. A key that is
   * absent counts as on in the template, which compares with false, so an empty record shows every
   * switch turned on.
   */
  readonly switches = model.required<Readonly<Record<string, boolean>>>();
  protected readonly templates = inject(TemplatesService);

  /**
   * For writes of the kinds page, skill, page this gives two groups: Pages with two writes, then
   * Skills with one. No kind comes twice, which lets the template track groups by kind.
   */
  protected readonly groups = computed(() => writeGroups(this.preview().writes));
  /**
   * Swaps the connector id in each grant for an object with name and logo. The new connector has
   * to come after the spread, or the plain id would overwrite it. An id that the catalogue does
   * not know still gets a row, with the id as its name and no logo.
   */
  protected readonly grants = computed(() =>
    this.preview().grants.map((grant) => ({ ...grant, connector: catalogConnector(grant.connector) })),
  );
  /**
   * The template uses the same function to track rows and to read a switch as turn uses to write
   * it. A schedule of kind x named Daily goes by x:Daily, so two with the same kind and name would
   * share one switch.
   */
  protected readonly keyOf = scheduleSwitchKey;

  /**
   * Records true as well as false, so a schedule that was turned off and on again has an explicit
   * true.
   */
  protected turn(schedule: TemplateSchedule, on: boolean): void {
    // Makes a new record instead of changing the old one. A signal compares by identity, so a
    // change in place would reach neither this view nor the parent.
    this.switches.update((switches) => ({ ...switches, [scheduleSwitchKey(schedule)]: on }));
  }
}
