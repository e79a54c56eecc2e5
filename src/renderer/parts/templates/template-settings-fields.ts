/*
 * Shows form fields for a template's destination folder and for each of its questions. All answers
 * live in the settings model that the parent shares, so each edit replaces that object and the
 * fields are drawn from it again. Texts and folders are stored as a string and lists as an array
 * of lines, and the readers below turn both into what an input can show.
 */
import { Component, computed, inject, input, model } from '@angular/core';
import type { TemplateAsk, TemplateDestination, TemplateSettings } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { Combobox } from '../../ui/controls/combobox.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Select } from '../../ui/controls/select.ts';
import { askLines } from './template-settings.ts';

/** Where a template goes, and what it asks. Whoever shows it checks the answers. */
@Component({
  selector: 'cvl-template-settings-fields',
  imports: [Combobox, Field, Select, TextInput],
  host: { class: 'grid gap-4' },
  template: `
    @if (destination() === 'folder') {
      <cvl-field label="Folder" [error]="error()">
        <input
          cvlInput
          placeholder="Folder name"
          cvlComboboxLabel="Folders"
          cvlComboboxEmpty="Creates a new folder"
          [cvlCombobox]="folders()"
          [value]="settings().destination"
          (input)="changeDestination($any($event.target).value)"
        />
      </cvl-field>
    } @else {
      <div class="cvl-field">
        <span class="font-medium">Folder</span>
        <span class="text-muted-foreground">Workspace root</span>
        @if (error(); as error) {
          <span class="cvl-hint" data-tone="error" role="alert">{{ error }}</span>
        }
      </div>
    }
    @for (ask of asks(); track ask.key) {
      <cvl-field [label]="ask.label" [hint]="ask.help">
        @switch (ask.kind) {
          @case ('list') {
            <textarea
              cvlInput
              rows="4"
              [value]="linesOf(ask)"
              (change)="answer(ask, lines($any($event.target).value))"
            ></textarea>
          }
          @case ('folder') {
            <button
              cvlSelect
              placeholder="Choose a folder"
              [options]="folders()"
              [value]="textOf(ask)"
              (valueChange)="$event && answer(ask, $event)"
            ></button>
          }
          @default {
            <input cvlInput [value]="textOf(ask)" (input)="answer(ask, $any($event.target).value)" />
          }
        }
      </cvl-field>
    }
  `,
})
export class TemplateSettingsFieldsComponent {
  readonly asks = input.required<readonly TemplateAsk[]>();
  /**
   * Only 'folder' gives a field to type in. Any other value shows the workspace root as fixed
   * text, where changeDestination cannot be reached.
   */
  readonly destination = input.required<TemplateDestination>();
  readonly settings = model.required<TemplateSettings>();
  /** What is wrong with the folder. */
  readonly error = input<string | null>(null);

  readonly #engine = inject(EngineService);
  /**
   * Serves both the suggestions for the destination and the choices of a folder question. A path
   * is its own label.
   */
  protected readonly folders = computed(() => this.#engine.folderList().map((path) => ({ value: path, label: path })));
  /**
   * The list field calls this on change and not on input, so blank lines and outer spaces are
   * taken out once the edit is finished and not during typing.
   */
  protected readonly lines = askLines;

  /**
   * An answer that is missing or is a list shows as an empty field, and the settings stay
   * untouched.
   */
  protected textOf({ key }: TemplateAsk): string {
    const answer = this.settings().asks[key];
    return typeof answer === 'string' ? answer : '';
  }

  /**
   * The way back from askLines: ['a', 'b'] shows as two lines. Anything but an array shows as
   * empty.
   */
  protected linesOf({ key }: TemplateAsk): string {
    const answer = this.settings().asks[key];
    return Array.isArray(answer) ? answer.join('\n') : '';
  }

  protected changeDestination(destination: string): void {
    this.settings.update((settings) => ({ ...settings, destination }));
  }

  /**
   * Copies both levels, so the other answers survive: answering y with '2' when asks is { x: '1' }
   * gives { x: '1', y: '2' }. The folder picker calls this only with a non-empty choice.
   */
  protected answer({ key }: TemplateAsk, answer: string | string[]): void {
    this.settings.update((settings) => ({ ...settings, asks: { ...settings.asks, [key]: answer } }));
  }
}
