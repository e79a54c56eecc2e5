import { Component, computed, inject, input } from '@angular/core';
import type { ExternalAgentCard } from '@corvelane/protocol';
import { EXTERNAL_SIGN_IN_METHODS } from '@corvelane/protocol/model/agents/external-agents';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { Progress } from '../../ui/status/progress.ts';
import { ProgramDesk } from './program-desk.ts';
import { ProgramSignIn } from './program-sign-in.ts';
import { installLabel, programCopy, statusLine, updateLabel } from './program-words.ts';

/** One agent program of another maker, and the next thing to do with it. */
@Component({
  selector: 'article[cvlProgram]',
  imports: [Badge, Button, Note, ProgramSignIn, Progress, Switch],
  hostDirectives: [Panel],
  host: {
    class: 'cvl-provider cvl-program',
    '[attr.data-plan-card]': 'card().id',
    '[attr.data-off]': "enabled() ? null : ''",
    '[attr.aria-label]': 'copy().label',
  },
  template: `
    <header>
      <div class="min-w-0 grow">
        <h2 class="font-semibold">{{ copy().label }}</h2>
        <p class="cvl-meta truncate">{{ copy().sentence }}</p>
      </div>
      @if (!enabled()) {
        <span cvlBadge>Off</span>
      } @else if (!card().installed) {
        <span cvlBadge>Not installed</span>
      } @else if (card().signedIn) {
        <span cvlBadge="accent">Signed in</span>
      } @else {
        <span cvlBadge>Not signed in</span>
      }
      <input
        type="checkbox"
        cvlSwitch
        [attr.aria-label]="'Use ' + copy().label"
        [checked]="enabled()"
        (change)="settings.setProviderEnabled(card().id, !enabled())"
      />
    </header>
    <div class="cvl-meta cvl-source">
      @if (status(); as status) {
        <p>{{ status }}</p>
      }
      @if (card().id === 'codex' && !card().signedIn) {
        <p>Separate from any Codex you already use; its settings do not carry over.</p>
      }
      <p>{{ copy().notice }}</p>
      @if (card().update; as update) {
        @if (!update.supported) {
          <p>
            Version {{ update.version }} is available, but this version of Corvelane cannot run it yet. Update Corvelane
            to get it.
          </p>
        }
      }
    </div>
    <div class="cvl-secret">
      @if (operation() === 'install') {
        <button cvlButton variant="outline" size="sm" disabled>Installing… {{ percent() }}%</button>
        <button cvlButton variant="ghost" size="sm" edge="end" (click)="desk.cancelInstall(card().id)">Cancel</button>
      } @else {
        @if (card().update; as update) {
          @if (update.supported) {
            <button
              cvlButton
              variant="outline"
              size="sm"
              [disabled]="busy()"
              (click)="desk.install(card().id, 'update')"
            >
              {{ updateLabel(update) }}
            </button>
          }
        }
        @if (!card().installed) {
          <button
            cvlButton
            variant="outline"
            size="sm"
            [disabled]="busy()"
            (click)="desk.install(card().id, 'download')"
          >
            {{ installLabel(card()) }}
          </button>
          @if (card().detected; as detected) {
            <button
              cvlButton
              variant="ghost"
              size="sm"
              edge="end"
              [disabled]="busy()"
              (click)="desk.install(card().id, 'installed')"
            >
              Use my installed copy {{ detected.version }}
            </button>
          }
        } @else {
          @if (card().signedIn) {
            <button cvlButton variant="ghost" size="sm" [disabled]="busy()" (click)="desk.test(card().id)">
              {{ operation() === 'test' ? 'Testing…' : 'Test' }}
            </button>
            <button cvlButton variant="ghost" size="sm" [disabled]="busy()" (click)="desk.signOut(card().id)">
              Sign out
            </button>
          } @else {
            <button
              cvlButton
              variant="outline"
              size="sm"
              [disabled]="busy()"
              (click)="desk.signIn(card().id, 'browser')"
            >
              Sign in
            </button>
            @if (hasDeviceSignIn()) {
              <button
                cvlButton
                variant="ghost"
                size="sm"
                [disabled]="busy()"
                (click)="desk.signIn(card().id, 'device')"
              >
                Sign in with a code
              </button>
            }
          }
          <button cvlButton variant="ghost" size="sm" edge="end" [disabled]="busy()" (click)="desk.remove(card().id)">
            Remove
          </button>
        }
      }
    </div>
    @if (operation() === 'install') {
      <cvl-progress [attr.aria-label]="'Installing ' + copy().label" [value]="percent()" />
    }
    @if (operation() === 'probe') {
      <p cvlNote>Reading the models this plan offers…</p>
    }
    @if (desk.signIns()[card().id]; as session) {
      <cvl-program-sign-in
        [said]="session.said"
        (typed)="desk.sendLine(card().id, $event)"
        (cancelled)="desk.cancelSignIn(card().id)"
      />
    }
    @if (verdict(); as verdict) {
      <p [cvlNote]="verdict.ok ? 'success' : 'error'">{{ verdict.text }}</p>
    }
    @if (problem(); as problem) {
      <p cvlNote="error">{{ problem.text }}</p>
    }
  `,
})
export class ProgramCardComponent {
  readonly card = input.required<ExternalAgentCard>();

  protected readonly desk = inject(ProgramDesk);
  protected readonly settings = inject(SettingsService);
  protected readonly installLabel = installLabel;
  protected readonly updateLabel = updateLabel;

  protected readonly copy = computed(() => programCopy(this.card().id));
  protected readonly status = computed(() => statusLine(this.card()));
  protected readonly enabled = computed(() => !this.settings.disabledProviders().includes(this.card().id));
  protected readonly hasDeviceSignIn = computed(() => EXTERNAL_SIGN_IN_METHODS[this.card().id].includes('device'));
  protected readonly operation = computed(() => this.desk.running()[this.card().id]);
  protected readonly busy = computed(() => this.operation() !== undefined);
  protected readonly percent = computed(() => this.desk.percentages()[this.card().id] ?? 0);
  protected readonly verdict = computed(() => this.#ofThis(this.desk.verdict()));
  protected readonly problem = computed(() => this.#ofThis(this.desk.problem()));

  #ofThis<T extends { readonly id: string }>(told: T | null): T | null {
    return told?.id === this.card().id ? told : null;
  }
}
