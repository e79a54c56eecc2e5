/*
 * Joins a CodeMirror editor, a list of mentions and held files into one message box. Each editor
 * update copies the text into a signal and looks for a mention before the caret; that trigger
 * decides the rows of the list, and a picked row is written into the text and, unless it is a
 * plugin command, kept as a chip. Submitting gathers text, chips and files, empties the box and
 * then emits. A message that comes back goes through `takeBack`, which joins it with what is there
 * now. The editor exists only after the first render, and until then the text signal alone holds
 * the words.
 */
import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import type { EditorState } from '@codemirror/state';
import type { ModelInput } from '@corvelane/protocol';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { AgentAvatarComponent } from '../../../ui/agents/agent-avatar.ts';
import { ATTACHMENT } from '../../../ui/agents/attachment.ts';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { type Option, Options } from '../../../ui/controls/options.ts';
import { acceptDrop, bringsFiles, leavesElement, takeChosen } from '../../../ui/behaviour/outside-files.ts';
import { DOWN, placeAfter } from '../../../ui/behaviour/roving.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { type ComposerEditor, composerEditor } from './composer-editor.ts';
import { type HeldAttachment, HeldFiles } from './held-files.ts';
import {
  isPage,
  knownMention,
  matchingItems,
  type MentionChip,
  type MentionItem,
  mentionItems,
  sameChip,
} from './mention-items.ts';
import { knowMentions } from './mention-pills.ts';
import { mentionRanges, type MentionTrigger, mentionTrigger, slashCommandOf } from './mentions.ts';
import { joined, keepUnsent, messageOf, type UnsentMessage } from './unsent-message.ts';
import { PLUGINS_IN_CHAT } from './plugins-in-chat.ts';

export interface ComposerSubmission {
  /**
   * Trimmed at both ends, unlike the text in the box.
   */
  message: string;
  /** The documents and tasks that it mentions. */
  pagePaths: string[];
  attachments: readonly HeldAttachment[];
  /** What was picked for it, so that it can come back as it was. */
  chips: readonly MentionChip[];
}

/** Where a person writes to an agent: words, names of what is meant, and files. */
@Component({
  selector: 'cvl-composer',
  imports: [AgentAvatarComponent, ATTACHMENT, Icon, IconButton, Options, Tooltip],
  host: {
    class: 'cvl-composer',
    'data-go-on': '',
    '[attr.data-disabled]': 'disabled() || null',
    '[attr.data-dragging]': 'dragging() || null',
    '(dragover)': 'dragOver($event)',
    '(dragleave)': 'leaves($event) && dragging.set(false)',
    '(drop)': 'drop($event)',
  },
  template: `
    <div #box class="cvl-composer-text" [class]="textClass()" (mousedown)="focusFrom($event)"></div>
    @if (held.cards().length) {
      <div cvlAttachmentGroup role="group" aria-label="Attached files" class="cvl-composer-files">
        @for (card of held.cards(); track card.id) {
          <div
            cvlAttachmentCard
            [size]="card.preview ? 'default' : 'sm'"
            [orientation]="card.preview ? 'vertical' : 'horizontal'"
            [state]="card.refused ? 'error' : 'done'"
          >
            <div cvlAttachmentMedia [variant]="card.preview ? 'image' : 'icon'">
              @if (card.preview; as preview) {
                <img [src]="preview" alt="" />
              } @else {
                <cvl-icon name="lucidePaperclip" size="14" />
              }
            </div>
            <div cvlAttachmentContent [cvlTooltip]="card.file.name">
              <span cvlAttachmentTitle>{{ card.file.name }}</span>
              @if (card.refused) {
                <span cvlAttachmentDescription>{{ card.refused }}</span>
              }
            </div>
            <div cvlAttachmentActions>
              <button
                cvlAttachmentAction
                [attr.aria-label]="'Remove ' + card.file.name"
                (click)="removeAttachment(card.id)"
              >
                <cvl-icon name="lucideX" size="12" />
              </button>
            </div>
          </div>
        }
      </div>
    }
    <div class="cvl-composer-bar">
      @if (allowAttach()) {
        <button cvlIconButton="lucidePlus" cvlTooltip="Attach a file" (click)="pickFiles()"></button>
        <input #chooser type="file" multiple hidden (change)="chosen(chooser)" />
      }
      <ng-content />
      <span class="flex" [cvlTooltip]="blocked()"><ng-content select="[cvlComposerSubmit]" /></span>
    </div>
    @if (dragging()) {
      <p class="cvl-composer-drop">Drop to attach</p>
    }
    <cvl-options
      label="Mentions"
      [origin]="box"
      [options]="rows()"
      [open]="rows().length > 0"
      [(active)]="active"
      [template]="row"
      (openChange)="$event || trigger.set(null)"
      (picked)="choose($event.value)"
    />
    <ng-template #row let-option>
      @if (option.value.face; as face) {
        <cvl-agent-avatar [agent]="face" />
      } @else {
        <cvl-icon [name]="option.value.icon" size="14" />
      }
      <span class="truncate">{{ option.label }}</span>
      <span class="cvl-meta flex-1 min-w-24 truncate text-end">{{ option.value.sublabel }}</span>
    </ng-template>
  `,
})
export class ComposerComponent {
  /** Tells its unsent message from others. */
  readonly keptAs = input.required<string>();
  /** Whom it writes to. With another conversation comes what was left there. */
  readonly conversation = input('');
  readonly placeholder = input('Write a message…');
  /**
   * When false, the button is gone and pasted or dropped files are not taken. `addFiles` does not
   * ask it, so a caller from outside still gets its files in.
   */
  readonly allowAttach = input(true);
  readonly disabled = input(false);
  readonly textClass = input('');
  /** What the model that will answer can read; null when nothing is known. */
  readonly modelInputs = input<readonly ModelInput[] | null>(null);
  readonly modelLabel = input('This model');
  /**
   * Emitted after the box has been emptied, so a listener that fails to send has to hand the
   * submission to `restore`.
   */
  readonly submitted = output<ComposerSubmission>();
  /**
   * Fires when an agent is chosen from the list, not when its name is typed out by hand.
   */
  readonly agentPicked = output<string>();

  readonly #engine = inject(EngineService);
  readonly #plugins = inject(PLUGINS_IN_CHAT);
  readonly #toast = inject(ToastService);
  private readonly box = viewChild.required<ElementRef<HTMLElement>>('box');
  private readonly chooser = viewChild<ElementRef<HTMLInputElement>>('chooser');
  private readonly menu = viewChild.required<Options<MentionItem>>(Options);

  readonly #text = signal('');
  readonly #chips = signal<readonly MentionChip[]>([]);
  /**
   * The model goes in as a signal, so files that are already held are judged again when another
   * model is chosen, and `blocked` follows.
   */
  protected readonly held = new HeldFiles(computed(() => ({ label: this.modelLabel(), inputs: this.modelInputs() })));
  protected readonly trigger = signal<MentionTrigger | null>(null);
  protected readonly dragging = signal(false);
  protected readonly leaves = leavesElement;
  readonly #known = computed(() => this.#chips().map(knownMention));
  readonly #items = computed(() => mentionItems(this.#engine, this.#plugins.slash()));
  protected readonly rows = computed(() => {
    const trigger = this.trigger();
    const items = trigger ? matchingItems(this.#items(), trigger) : [];
    return items.map((item) => ({ value: item, label: item.label }));
  });
  /** The first row after each letter. When the list changes by itself, it stays with the item that it was on. */
  protected readonly active = linkedSignal<{ trigger: MentionTrigger | null; rows: Option<MentionItem>[] }, number>({
    source: () => ({ trigger: this.trigger(), rows: this.rows() }),
    computation: ({ trigger, rows }, before) => {
      // The place is kept only while the trigger is the same object. If the third row was active
      // (2) and three tasks load in above it, its item is found again at 5. An item that is gone
      // gives -1, which becomes 0.
      const item = before?.source.trigger === trigger ? before.source.rows[before.value]?.value : undefined;
      const place = item ? rows.findIndex(({ value }) => sameChip(value, item)) : -1;
      return Math.max(place, 0);
    },
  });

  /**
   * Blanks alone count as nothing, but a file without a word is enough to send.
   */
  readonly empty = computed(() => !this.#text().trim() && !this.held.all().length);
  /** Why nothing can be sent though there is something to send. */
  readonly blocked = this.held.note;

  readonly #message = computed((): UnsentMessage | null =>
    this.empty()
      ? null
      : { text: this.#text(), chips: [...this.#chips()], files: this.held.all().map(({ file }) => file) },
  );

  /**
   * Null until the first render is done, hence the optional calls everywhere.
   */
  #editor: ComposerEditor | null = null;

  constructor() {
    // For another conversation the box is emptied first, or the words of the last one would be
    // joined with those left in this one. `forgetPast` comes last, when both writes have reached
    // the editor.
    const take = (left: UnsentMessage | null, isOther: boolean): void => {
      if (isOther) this.#reset();
      if (left) this.takeBack(left);
      if (isOther) this.#editor?.forgetPast();
    };
    keepUnsent({ name: this.keptAs, conversation: this.conversation, message: this.#message, take });
    afterNextRender(() => {
      this.#editor = composerEditor({
        parent: this.box().nativeElement,
        text: this.#text(),
        // The only place where the text signal follows the editor. Code that changes the document
        // therefore dispatches and does not set the signal as well.
        onUpdate: ({ state }) => {
          this.#text.set(state.doc.toString());
          this.#follow(triggerIn(state));
        },
        onKey: (event) => this.#onKey(event),
        onPaste: (event) => this.#onPaste(event),
      });
      // Chips may have been taken back before there was an editor to tell, and the effect below
      // may have run without one.
      this.#editor.view.dispatch({ effects: knowMentions.of(this.#known()) });
      this.#applyLook();
    });
    effect(() => this.#applyLook());
    effect(() => {
      // Read before the optional call. Without an editor that call skips its arguments, so the
      // effect would track nothing and never run again.
      const known = this.#known();
      this.#editor?.view.dispatch({ effects: knowMentions.of(known) });
    });
    // Clearing the files also releases the object URLs of their previews, which would otherwise
    // outlive the component.
    inject(DestroyRef).onDestroy(() => {
      this.#editor?.view.destroy();
      this.held.clear();
    });
  }

  submit(): void {
    if (this.empty() || this.disabled() || this.blocked()) return;
    const message = this.#text().trim();
    const skillKeys = this.#engine.skills().map(({ key }) => key);
    // A plugin's command is run right here, and nothing is emitted for it.
    const slash = slashCommandOf(message, this.#plugins.slash(), skillKeys);
    if (slash) {
      this.#reset();
      this.#plugins.invoke(slash.command.pluginId, slash.command.command, { text: slash.text });
      return;
    }
    // Chips outlive the words they came from: if a page is picked and its name then deleted, the
    // chip is still there but its path is not sent. Going through the chips and not the ranges
    // gives one path for a page that is named twice.
    const named = new Set(mentionRanges(this.#text(), this.#known()).map(({ mention }) => mention.target));
    const pagePaths = this.#chips().flatMap((chip) => (isPage(chip) && named.has(chip.id) ? [chip.id] : []));
    // Gathered before the reset, which empties all of these signals. The reset also revokes the
    // preview URLs in it; `takeBack` has new ones made from the files.
    const submission = { message, pagePaths, attachments: this.held.all(), chips: this.#chips() };
    this.#reset();
    this.submitted.emit(submission);
  }

  /** Takes back a message that could not be sent, above what has been written since. */
  restore(submission: ComposerSubmission, { focus = this.#editor?.view.hasFocus ?? false } = {}): void {
    this.takeBack(messageOf(submission));
    if (focus) this.focus();
  }

  /** A message that was given back has gone out after all. One that somebody has changed since is another. */
  dropSent({ message, attachments }: ComposerSubmission): void {
    const sent = new Set(attachments.map(({ file }) => file));
    // Files are compared as objects, not by name, so a file that was added since keeps the message
    // here even if the words are the same.
    if (this.#text().trim() === message && this.held.all().every(({ file }) => sent.has(file))) this.#reset();
  }

  /** Puts it above what has been written since. */
  takeBack(left: UnsentMessage): void {
    // What is already held stays as it is, with its id and preview, and only the files that are
    // not yet held are added below. They come after the others and skip the checks of `add`.
    const held = this.held.all().map(({ file }) => file);
    const { text, chips, files } = joined(left, { text: this.#text(), chips: [...this.#chips()], files: held });
    this.held.hold(files.filter((file) => !held.includes(file)));
    // Set before the text is written, because `#write` sends the known mentions along with it.
    this.#chips.set(chips);
    this.#write(text);
  }

  /** What has been written, which is then no longer here. */
  takeOut(): UnsentMessage | null {
    // Read before the reset, which would turn it into null. An empty box gives null.
    const message = this.#message();
    this.#reset();
    return message;
  }

  insertText(text: string): void {
    this.#editor?.view.dispatch(this.#editor.view.state.replaceSelection(text));
  }

  focus(): void {
    this.#editor?.view.focus();
  }

  /** Also when nothing can be written any more since a moment ago. */
  hasFocus(): boolean {
    return this.box().nativeElement.contains(document.activeElement);
  }

  protected choose(item: MentionItem): void {
    const view = this.#editor?.view;
    const trigger = view && triggerIn(view.state);
    if (!view || !trigger) return;
    const { type, id, label } = item;
    const insert = `${trigger.sigil}${label} `;
    // A plugin's command needs no chip, since `submit` finds it in the text. Other items are kept
    // once for each type and id.
    if (type !== 'plugin-command') {
      this.#chips.update((chips) =>
        chips.some((chip) => sameChip(chip, item)) ? chips : [...chips, { type, id, label }],
      );
    }
    // `#known` already contains the new chip here, so name and mention reach the editor in one
    // transaction.
    view.dispatch({
      changes: { from: trigger.start, to: view.state.selection.main.head, insert },
      selection: { anchor: trigger.start + insert.length },
      effects: knowMentions.of(this.#known()),
      userEvent: 'input.complete',
    });
    // Closes the list even if the text before the caret still reads as a trigger after the
    // insertion.
    this.trigger.set(null);
    if (type === 'agent') this.agentPicked.emit(id);
    view.focus();
  }

  addFiles(files: readonly File[]): void {
    for (const refusal of this.held.add(files)) this.#toast.error(refusal);
  }

  removeAttachment(id: string): void {
    this.held.remove(id);
    this.focus();
  }

  pickFiles(): void {
    // Does nothing while attaching is off, since the input is then not drawn.
    this.chooser()?.nativeElement.click();
  }

  protected chosen(chooser: HTMLInputElement): void {
    this.addFiles(takeChosen(chooser));
  }

  protected dragOver(event: DragEvent): void {
    if (!bringsFiles(event)) return;
    acceptDrop(event, 'copy');
    this.dragging.set(this.allowAttach());
  }

  protected drop(event: DragEvent): void {
    if (!bringsFiles(event)) return;
    // Also when attaching is off, or the browser could open the dropped file in place of the app.
    event.preventDefault();
    // A drop is not followed by a dragleave, so the hint has to be taken away here.
    this.dragging.set(false);
    if (this.allowAttach()) this.addFiles(Array.from(event.dataTransfer!.files));
  }

  /** All of the box writes, also where no text is. */
  protected focusFrom(event: MouseEvent): void {
    if (this.#editor?.view.contentDOM.contains(event.target as Node)) return;
    // Keeps the browser from moving the focus away from the editor by its own handling of the
    // press.
    event.preventDefault();
    this.focus();
  }

  #onKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, isComposing } = event;
    // While an input method composes, Enter confirms its word and must neither send nor pick.
    if (isComposing) return false;
    // Keys can come faster than the list is drawn, so they go by the rows and not by what it shows.
    const rows = this.rows();
    // An open list comes first: Enter picks a row and sends only when there are no rows. The place
    // is compared with undefined because 0 is a valid row.
    if (rows.length) {
      const place = placeAfter(key, this.active(), rows.length, DOWN);
      if (place !== undefined) this.active.set(place);
      else if (key === 'Enter' || key === 'Tab') this.choose(rows[this.active()]!.value);
      else if (key === 'Escape') this.trigger.set(null);
      else return false;
      event.preventDefault();
      return true;
    }
    // Shift and Enter is left to the editor. A plain Enter counts as handled even when `submit`
    // refuses, so it never adds a line to an empty or blocked message.
    if (key !== 'Enter' || shiftKey) return false;
    this.submit();
    return true;
  }

  #onPaste({ clipboardData }: ClipboardEvent): boolean {
    const files = Array.from(clipboardData?.files ?? []);
    if (!files.length || !this.allowAttach()) return false;
    this.addFiles(files);
    // True keeps the editor out of it when only files were pasted. If text came along, the editor
    // still gets to paste that.
    return !clipboardData!.getData('text/plain');
  }

  #follow(trigger: MentionTrigger | null): void {
    const before = this.trigger();
    this.trigger.set(trigger);
    // The same sigil as before means that somebody is typing on. A list that stays empty is thus
    // asked for once when "@" appears, and not again for each letter.
    if (!trigger || trigger.sigil === before?.sigil) return;
    // Neither is read before somebody may want it; what cannot be read is only missing from the list.
    if (trigger.sigil === '/' && !this.#engine.skills().length) void this.#engine.refreshSkills().catch(console.warn);
    if (trigger.sigil === '@' && !this.#engine.tasks().length) void this.#engine.refreshTasks().catch(console.warn);
  }

  #applyLook(): void {
    const open = this.rows().length > 0;
    const look = {
      placeholder: this.placeholder(),
      disabled: this.disabled(),
      attributes: {
        'aria-autocomplete': 'list',
        ...(open && { 'aria-controls': this.menu().id, 'aria-activedescendant': this.menu().activeId() ?? '' }),
      },
    };
    // Signals that are read while the editor takes on its look must not become dependencies of the
    // effect that calls this.
    untracked(() => this.#editor?.look(look));
  }

  #reset(): void {
    this.held.clear();
    this.#chips.set([]);
    this.#write('');
    // Needed for the time before the editor exists, when `#write` returns before it gets to the
    // trigger.
    this.trigger.set(null);
  }

  #write(text: string): void {
    const view = this.#editor?.view;
    // The editor starts with this text once it is created.
    if (!view) return this.#text.set(text);
    view.dispatch({
      changes: { from: 0, to: view.state.doc.length, insert: text },
      selection: { anchor: text.length },
      effects: knowMentions.of(this.#known()),
    });
    this.trigger.set(null);
  }
}

/**
 * Only what stands before the caret counts. The slice begins at 0, so the trigger's start is also
 * a position in the document.
 */
const triggerIn = ({ doc, selection }: EditorState): MentionTrigger | null =>
  mentionTrigger(doc.sliceString(0, selection.main.head));
