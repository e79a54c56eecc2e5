/*
 * Lists an agent's memories in a dialog, shows the text of one at a time, and deletes one or all
 * after a confirmation. The list is a live read that refreshes on engine events, and each deletion
 * also asks it to reload. Both ways of forgetting follow the same path: work out what deletion
 * means under the current settings, ask, delete in turn, then reload.
 */
import { Component, inject, signal } from '@angular/core';
import type { MemoryEntry } from '@corvelane/protocol/model/agents/memory';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { MarkdownPipe } from '../../app/markdown/markdown-pipe.ts';
import { ProseLinks } from '../../app/markdown/prose-links.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { counted } from '../../ui/format/counted.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { agentChanges } from '../agent-changes.ts';

/**
 * What the opener hands over. The dialog takes the agent's id and name from here and does not look
 * the agent up again.
 */
export interface MemoryContext {
  agentId: string;
  agentName: string;
  /** Whether the agent reads and writes memories at present. */
  enabled: boolean;
}

/** What an agent keeps from one conversation to the next, and the means to make it forget. */
@Component({
  selector: 'cvl-memory-dialog',
  imports: [Badge, Button, DIALOG, Icon, IconButton, MarkdownPipe, Note, ProseLinks, Tooltip],
  template: `
    <h2 cvlDialogTitle class="flex items-center gap-2">
      <cvl-icon name="lucideBrain" />What {{ dialog.context.agentName }} remembers
    </h2>
    @if (!dialog.context.enabled) {
      <p cvlNote>Memory is off. This agent won’t read or save memories.</p>
    }
    @if (memories(); as memories) {
      @if (memories.length) {
        <ul class="cvl-card cvl-memories" data-spacing="flush">
          @for (memory of memories; track memory.path) {
            @let open = memory.path === expanded();
            <li>
              <button type="button" [attr.aria-expanded]="open" (click)="expanded.set(open ? null : memory.path)">
                <span><b>{{ memory.name }}</b> <span cvlBadge>{{ memory.type }}</span></span>
                <span class="cvl-meta">{{ memory.description || 'No description' }}</span>
              </button>
              <span class="cvl-meta">{{ memory.updated }}</span>
              <button
                cvlIconButton="lucideTrash2"
                small
                [cvlTooltip]="'Forget ' + memory.name"
                (click)="forget(memory)"
              ></button>
              @if (open) {
                <div>
                  <div
                    class="cvl-md"
                    cvlProseLinks
                    [innerHTML]="memory.body | markdown"
                    (pageOpened)="dialog.close()"
                  ></div>
                  @if (memory.originRunId; as run) {
                    <button type="button" class="cvl-link" (click)="openRun(run)">Open the run that wrote this</button>
                  }
                </div>
              }
            </li>
          }
        </ul>
        <div cvlPlainFooter><button cvlButton variant="outline" (click)="forgetAll(memories)">Forget all</button></div>
      } @else {
        <p class="cvl-meta">No memories yet. This agent writes them as it works.</p>
      }
    } @else {
      <p class="cvl-meta" role="status">{{ failed() ? 'The memories could not be read.' : 'Reading…' }}</p>
    }
  `,
})
export class MemoryDialogComponent {
  protected readonly dialog = injectDialog<MemoryContext>();
  /**
   * Must stand above `memories`, whose reader uses it as soon as it is called. `failed` can stand
   * below, because it is touched only after a promise settles, when all fields have been set up.
   */
  readonly #changes = agentChanges(inject(EngineService));
  readonly #ui = inject(UiStateService);
  readonly #settings = inject(SettingsService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  /** The agent may go on learning while the person reads. */
  protected readonly memories = liveRead(async () => {
    // Kept in a variable because it is used twice: watched here to set `failed`, and returned for
    // the list itself. Passing both handlers to one `then` also means that this side branch deals
    // with a rejection and does not raise an unhandled one.
    const reading = this.#changes.memoriesOf(this.dialog.context.agentId);
    reading.then(
      () => this.failed.set(false),
      () => this.failed.set(true),
    );
    // The original promise is returned, not the one from `then`, so `liveRead` still receives the
    // entries, or the error.
    return reading;
  }, ['tree.changed', 'page.changed']);
  /**
   * Picks the wording shown while there is no list: a failure message or the reading notice. A
   * later successful read clears it.
   */
  protected readonly failed = signal(false);
  /**
   * The path of the open memory, or null. Holding one path means that opening a second memory
   * closes the first. If the open memory is deleted, no row matches the path any more and nothing
   * is shown open.
   */
  protected readonly expanded = signal<string | null>(null);

  /**
   * The consequence is worked out before the question is asked, because it forms the body of the
   * confirmation. Declining ends the method with nothing changed.
   */
  protected async forget(memory: MemoryEntry): Promise<void> {
    const where = await this.#whereTheyGo('This memory moves', 'This memory is deleted for good');
    if (!(await this.#confirm.ask({ title: `Forget "${memory.name}"?`, body: where, confirmLabel: 'Forget' }))) return;
    await this.#forget([memory]);
  }

  /**
   * Works on the list as it was at the click. The question, the deletion and the final count all
   * use that same array, so a memory the agent writes while the person is deciding is not deleted
   * unasked.
   */
  protected async forgetAll(memories: readonly MemoryEntry[]): Promise<void> {
    const title = `Forget all ${memories.length} memories?`;
    const body = await this.#whereTheyGo('These memories move', 'These memories are deleted for good');
    if (!(await this.#confirm.ask({ title, body, confirmLabel: 'Forget all' }))) return;
    // The closing message names the full count, so it is held back unless every deletion went
    // through.
    if (!(await this.#forget(memories))) return;
    const what = counted(memories.length, 'memory', 'memories');
    this.#toast.info(`${this.dialog.context.agentName} forgot ${what}.`);
  }

  protected openRun(id: string): void {
    void attempt({ told: this.#toast }, () => this.#ui.openRun(id));
  }

  /**
   * Completes either wording. With `permanent` the single form reads "This memory is deleted for
   * good and won’t be used in future runs."; any other setting gives "This memory moves to the
   * trash and won’t be used in future runs."
   */
  async #whereTheyGo(moving: string, final: string): Promise<string> {
    // Another window or device may have changed what deleting means.
    await this.#settings.reloadFiles();
    const start = this.#settings.deleteBehaviour() === 'permanent' ? final : `${moving} to the trash`;
    return `${start} and won’t be used in future runs.`;
  }

  /** Answers whether all are gone. What is left is listed either way. */
  async #forget(memories: readonly MemoryEntry[]): Promise<boolean> {
    const isDone = await attempt({ told: this.#toast }, async () => {
      // Deletes one at a time and stops at the first failure. If the second of three fails, the
      // first is gone and the other two remain, which is why the list is reloaded whatever the
      // outcome.
      for (const { path } of memories) await this.#changes.forgetMemory(path);
    });
    this.memories.reload();
    return isDone;
  }
}
