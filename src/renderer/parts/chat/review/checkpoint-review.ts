import {
  booleanAttribute,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  resource,
  signal,
  viewChild,
} from '@angular/core';
import type { Checkpoint } from '@corvelane/protocol';
import { BRIDGE } from '../../../app/bridge.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { liveRead } from '../../../app/engine/live-read.ts';
import { decisionRefusedSentence } from '../../../app/engine/refusal-sentences.ts';
import { SecureRoot } from '../../../ui/behaviour/secure-root.ts';
import { SandboxFrame } from '../../artifacts/sandbox-frame.ts';
import type { FrameContent } from '../../artifacts/sandbox-frame-service.ts';
import { personaById } from '../../../ui/agents/agent-identity.ts';
import { Badge } from '../../../ui/status/badge.ts';
import { Button } from '../../../ui/controls/button.ts';
import { PathLabelPipe } from '../../../ui/format/path-label-pipe.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { canvasStat } from './canvas-change.ts';
import { changeStat, CHECKPOINT_INTENT_TEXTS, lineDiffRows, previewRowsOf } from './change-diff.ts';
import { ChangedLines } from './changed-lines.ts';
import { ProposedCanvas } from './proposed-canvas.ts';
import { isProposedCanvas } from './proposed-changes.ts';

/** A change that an agent proposes: what it would do, and the person's word on it. */
@Component({
  selector: 'cvl-checkpoint-review',
  imports: [Badge, Button, ChangedLines, Icon, PathLabelPipe, ProposedCanvas, SandboxFrame, Tooltip],
  hostDirectives: [SecureRoot],
  host: { class: 'cvl-decision' },
  template: `
    @let change = checkpoint();
    <header>
      <cvl-icon [name]="intent().icon" size="14" />
      <b>{{ intent().verb }}</b>
      <span class="cvl-label" [cvlTooltip]="change.pagePath | pathLabel">{{ change.pagePath | pathLabel }}</span>
      <span cvlBadge="warning"><cvl-icon name="lucideShieldAlert" size="12" />Needs review</span>
    </header>
    @if (change.intent === 'move') {
      <p>to {{ change.after | pathLabel }}</p>
    }
    @if (change.refused; as refused) {
      <p class="cvl-decision-alert"><cvl-icon name="lucideShieldAlert" size="14" />{{ refusedSentence(refused) }}</p>
    }
    @if (isDelete() && backlinks.hasValue()) {
      @let count = linkingPages().length;
      <div>
        @if (count) {
          {{ count === 1 ? '1 page links here. That link breaks.' : count + ' pages link here. Those links break.' }}
          @if (linksShown()) {
            <ul class="mt-1 grid justify-items-start">
              @for (path of linkingPages(); track path) {
                <li>
                  <button class="cvl-link" (click)="openPage.emit(path)">{{ path | pathLabel }}</button>
                </li>
              }
            </ul>
          } @else {
            <button class="cvl-link" (click)="linksShown.set(true)">Show them</button>
          }
        } @else {
          Nothing links here.
        }
      </div>
    }

    @if (isCanvas()) {
      <cvl-proposed-canvas [checkpoint]="change" />
    } @else {
      <cvl-sandbox-frame
        #frame
        class="cvl-decision-artifact"
        label="Proposed artifact"
        [content]="artifact()"
        [hidden]="!frame.address()"
      />
      @if (frame.address()) {
        <p class="cvl-meta">
          This is the proposed version, running. Until you approve it, it cannot reach your workspace, and of the
          network only script libraries.
        </p>
      } @else if (previewRows().length) {
        <cvl-changed-lines [rows]="previewRows()" />
      }
      @if (isOffice()) {
        <p class="cvl-meta">Text preview only. Formatting and other content aren’t shown.</p>
      }
    }
    @if (diffRows().length || canvasStat() || linksOut()) {
      <div class="cvl-decision-facts">
        @if (canvasStat(); as stat) {
          @let showsCurrent = canvas()!.showsCurrent;
          <span class="grow">
            {{ stat.added }} added, {{ stat.removed }} removed, {{ stat.changed }} changed ·
            <button class="cvl-link" (click)="showsCurrent.set(!showsCurrent())">
              {{ showsCurrent() ? 'Show the proposal' : 'Show as it is now' }}
            </button>
          </span>
        } @else if (diffRows().length) {
          @let stat = this.stat();
          <span class="grow">
            +{{ stat.added }} −{{ stat.removed }} ·
            <button class="cvl-link" [attr.aria-expanded]="fullDiff()" (click)="fullDiff.set(!fullDiff())">
              {{ fullDiff() ? 'Show less' : 'Show all changes' }}
            </button>
          </span>
        }
        @if (isOffice()) {
          <button cvlButton variant="ghost" size="sm" (click)="openExternally()">Open file</button>
        }
        @if (runLink() && change.threadId; as threadId) {
          <button cvlButton variant="ghost" size="sm" (click)="openConversation.emit(threadId)">
            Open conversation
          </button>
        }
      </div>
    }
    @if (fullDiff()) {
      <div class="cvl-scroll max-h-96" tabindex="0" role="region" aria-label="All changes">
        <table class="cvl-both-texts">
          @for (row of diffRows(); track $index) {
            <tr [attr.data-kind]="row.kind">
              <td [class.cvl-old]="row.kind === 'change' && row.left !== null">{{ row.left }}</td>
              <td [class.cvl-new]="row.kind === 'change' && row.right !== null">{{ row.right }}</td>
            </tr>
          }
        </table>
      </div>
    }
    <footer>
      <button cvlButton [disabled]="busy() || unseen()" (click)="apply()">{{ intent().button }}</button>
      <button cvlButton variant="outline" [disabled]="busy()" (click)="reject()">Reject</button>
      @if (agentName(); as name) {
        <button cvlButton variant="ghost" [disabled]="busy() || unseen()" (click)="trust()">Trust {{ name }}</button>
      }
    </footer>
  `,
})
export class CheckpointReviewComponent {
  readonly checkpoint = input.required<Checkpoint>();
  /** Offers the way to the conversation in which the change was proposed. */
  readonly runLink = input(false, { transform: booleanAttribute });
  readonly openConversation = output<string>();
  readonly openPage = output<string>();

  readonly #engine = inject(EngineService);
  readonly #bridge = inject(BRIDGE);

  protected readonly intent = computed(() => CHECKPOINT_INTENT_TEXTS[this.checkpoint().intent]);
  protected readonly refusedSentence = decisionRefusedSentence;
  protected readonly busy = signal(false);
  protected readonly fullDiff = signal(false);
  readonly #path = computed(() => this.checkpoint().pagePath);
  readonly #isWrite = computed(() => this.checkpoint().intent === 'write');
  protected readonly isDelete = computed(() => this.checkpoint().intent === 'delete');
  protected readonly isCanvas = computed(() => isProposedCanvas(this.checkpoint()));
  protected readonly isOffice = computed(() => /\.(?:docx|xlsx)$/i.test(this.#path()));
  protected readonly linksOut = computed(() => this.isOffice() || (this.runLink() && this.checkpoint().threadId));

  /** A page may have changed since the agent saw it. */
  readonly #now = liveRead(
    async () => {
      const { id, edit } = this.checkpoint();
      return edit ? { id, ...(await this.#engine.previewCheckpoint(id)) } : undefined;
    },
    (event) => event.type === 'page.changed' && event.path === this.#path(),
  );
  /** Lists of changes are read again and again, and mostly bring the same. */
  readonly #texts = computed(
    () => {
      const [change, now] = [this.checkpoint(), this.#now()];
      const { before, after } = now?.id === change.id ? now : change;
      return [before, after] as const;
    },
    { equal: (a, b) => a[0] === b[0] && a[1] === b[1] },
  );
  /** A canvas is shown as a picture: the lines of its file say nothing to a person. */
  protected readonly diffRows = computed(() => {
    const [before, after] = this.#texts();
    return this.#isWrite() && !this.isCanvas() ? lineDiffRows(before, after) : [];
  });
  protected readonly previewRows = computed(() => previewRowsOf(this.diffRows()));
  protected readonly stat = computed(() => changeStat(this.diffRows()));
  protected readonly artifact = computed((): FrameContent | null =>
    this.#isWrite() && /\.html?$/i.test(this.#path()) ? { html: this.checkpoint().after, bridge: 'none' } : null,
  );

  protected readonly canvas = viewChild(ProposedCanvas);
  /** Nobody agrees to what they cannot see. */
  protected readonly unseen = computed(() => this.isCanvas() && !this.canvas()?.picture());
  /** How the canvas changes that is there now. */
  protected readonly canvasStat = computed(() => {
    const [before, after] = this.#texts();
    return before && this.canvas()?.picture() ? canvasStat(before, after) : null;
  });

  protected readonly backlinks = resource({
    params: () => (this.isDelete() ? this.#path() : undefined),
    loader: ({ params }) => this.#engine.backlinksOf(params),
  });
  protected readonly linkingPages = computed(() =>
    this.backlinks.hasValue() ? this.backlinks.value().map(({ fromPath }) => fromPath) : [],
  );
  protected readonly linksShown = linkedSignal({ source: this.#path, computation: () => false });

  protected readonly agentName = computed(() => {
    const { kind, id, displayName } = this.checkpoint().actor;
    return kind === 'agent' ? (personaById(this.#engine.personas(), id)?.name ?? displayName) : undefined;
  });

  protected apply(): Promise<void> {
    return this.#decide(() => this.#engine.applyCheckpoint(this.checkpoint().id));
  }

  protected reject(): Promise<void> {
    return this.#decide(() => this.#engine.rejectCheckpoint(this.checkpoint().id));
  }

  /** From now on the agent's changes take effect at once. */
  protected trust(): Promise<void> {
    const { id, actor } = this.checkpoint();
    return this.#decide(async () => {
      await this.#engine.updateAgent(actor.id, { trusted: true });
      await this.#engine.applyCheckpoint(id);
    });
  }

  protected openExternally(): void {
    void this.#bridge.openFileExternally(this.#path());
  }

  /** What goes wrong is told by the window's error handler. */
  async #decide(decision: () => Promise<void>): Promise<void> {
    this.busy.set(true);
    try {
      await decision();
    } finally {
      this.busy.set(false);
    }
  }
}
