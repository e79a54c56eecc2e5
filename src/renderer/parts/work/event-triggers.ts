import { Component, computed, inject, input, output, signal } from '@angular/core';
import { folderName } from '@corvelane/protocol';
import { EventKind, type EventSubscription, isPageEvent } from '@corvelane/protocol/model/work/events';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { sameTrigger, TRIGGER_EVENT_LABELS, triggerSentence } from '../../app/schedules/event-triggers.ts';
import { Button } from '../../ui/controls/button.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import type { Option } from '../../ui/controls/options.ts';
import { Select } from '../../ui/controls/select.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';

let count = 0;

/** The events that start a piece of work, each as a sentence, and a line to add the next. */
@Component({
  selector: 'cvl-event-triggers',
  imports: [Button, Icon, IconButton, MENU, Select, Tooltip],
  host: { class: 'cvl-event-triggers', role: 'group', '[attr.aria-labelledby]': 'labelId' },
  template: `
    <span class="font-medium" [id]="labelId">{{ label() }}</span>
    @if (value().length) {
      <ul>
        @for (trigger of value(); track $index) {
          @let sentence = sentenceOf(trigger);
          <li>
            <cvl-icon name="lucideBell" size="14" />
            <span class="min-w-0 flex-1 truncate" [cvlTooltip]="sentence" cvlTooltipWhenCut>{{ sentence }}</span>
            <button
              cvlIconButton="lucideX"
              small
              iconSize="12"
              edge="end"
              [attr.aria-label]="'Remove: ' + sentence"
              (click)="remove($index)"
            ></button>
          </li>
        }
      </ul>
    } @else {
      <p class="cvl-meta">No events yet.</p>
    }
    <div>
      <button
        cvlSelect
        class="w-53"
        aria-label="Event"
        [options]="events"
        [value]="draftKind()"
        (valueChange)="draftKind.set($event!)"
      ></button>
      @if (filterable()) {
        <button
          type="button"
          class="cvl-input w-38"
          [cvlMenuTrigger]="folderMenu"
          [attr.aria-label]="'Folder: ' + chosenFolders()"
        >
          <span class="cvl-label">{{ chosenFolders() }}</span>
          <cvl-icon name="lucideChevronDown" size="12" />
        </button>
        <ng-template #folderMenu>
          <div cvlMenu class="max-h-62">
            @for (folder of engine.folderTree(); track folder.path) {
              <button
                cvlMenuCheckbox
                staysOpen
                icon="lucideFolder"
                [style.padding-inline-start.px]="8 + 12 * folder.depth"
                [checked]="draftFolders().includes(folder.path)"
                (chosen)="toggleFolder(folder.path)"
              >
                {{ nameOf(folder.path) }}
              </button>
            } @empty {
              <p class="cvl-options-empty">This workspace has no folders yet.</p>
            }
          </div>
        </ng-template>
        <button
          cvlSelect
          class="w-28"
          aria-label="Tag"
          [options]="tags()"
          [value]="draftTag()"
          (valueChange)="draftTag.set($event!)"
        ></button>
      }
      <button cvlButton variant="outline" (click)="add()">Add</button>
    </div>
  `,
})
export class EventTriggersComponent {
  readonly value = input<readonly EventSubscription[]>([]);
  readonly label = input('Events');
  /** The whole new list. */
  readonly valueChange = output<EventSubscription[]>();

  protected readonly engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  readonly #tags = signal<readonly string[]>([]);

  protected readonly labelId = `cvl-event-triggers-${++count}`;
  protected readonly events = EventKind.options.map((value) => ({ value, label: TRIGGER_EVENT_LABELS[value] }));
  protected readonly draftKind = signal<EventKind>('page.changed');
  protected readonly draftFolders = signal<readonly string[]>([]);
  protected readonly draftTag = signal('');
  protected readonly filterable = computed(() => isPageEvent(this.draftKind()));
  protected readonly chosenFolders = computed(() => this.draftFolders().map(folderName).join(', ') || 'Any folder');
  protected readonly tags = computed((): Option[] => [
    { value: '', label: 'Any tag' },
    ...this.#tags().map((tag) => ({ value: tag, label: tag })),
  ]);
  protected readonly sentenceOf = triggerSentence;
  protected readonly nameOf = folderName;

  constructor() {
    this.engine.tagList().then(
      (tags) => this.#tags.set(tags.map(({ tag }) => tag)),
      (error: unknown) => this.#toast.error(errorSentence(error)),
    );
  }

  protected toggleFolder(path: string): void {
    this.draftFolders.update((chosen) =>
      chosen.includes(path) ? chosen.filter((other) => other !== path) : [...chosen, path],
    );
  }

  protected add(): void {
    const event = this.draftKind();
    const tag = this.filterable() ? this.draftTag() : '';
    const folders = this.filterable() && this.draftFolders().length ? this.draftFolders() : [undefined];
    const next = [...this.value()];
    for (const folder of folders) {
      const trigger = { event, ...(folder !== undefined && { in: folder }), ...(tag && { tag }) };
      if (!next.some((known) => sameTrigger(known, trigger))) next.push(trigger);
    }
    if (next.length === this.value().length) {
      this.#toast.info('That event is already in the list.');
      return;
    }
    this.valueChange.emit(next);
    this.draftFolders.set([]);
    this.draftTag.set('');
  }

  protected remove(place: number): void {
    this.valueChange.emit(this.value().filter((_, index) => index !== place));
  }
}
