/*
 * Shows a button for picking a bundle file and, once the draft has a preview, one input for each
 * setting the bundle asks for. The state lives in the BundleDraft handed in by the parent: the
 * button calls its pick(), the template reads its signals, and edits go back into its form signal.
 * The parent can therefore act on the same draft without any event from here. Content projected by
 * the parent lands above the settings, and only while there is a preview.
 */
import { Component, input } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Checkbox, Choice } from '../../ui/controls/choices.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Note } from '../../ui/status/note.ts';
import type { BundleDraft } from './bundle-draft.ts';

/** Choosing a bundle file, and the settings that it asks for. */
@Component({
  selector: 'cvl-bundle-form',
  imports: [Button, Checkbox, Choice, Field, Icon, Note, TextInput],
  host: { class: 'grid gap-4' },
  template: `
    @let bundle = draft();
    <div class="flex min-w-0 items-center gap-2">
      <button cvlButton variant="outline" [disabled]="bundle.picking()" (click)="bundle.pick()">
        {{ bundle.picking() ? 'Reading…' : bundle.fileName() ? 'Choose a different file' : chooseLabel() }}
      </button>
      <span class="truncate">{{ bundle.fileName() }}</span>
    </div>
    @if (bundle.error(); as error) {
      <p cvlNote="error">{{ error }}</p>
    }
    @if (bundle.preview(); as preview) {
      <div class="grid gap-3 border-t border-(--cvl-line) pt-3">
        <b class="font-semibold">{{ preview.title }}</b>
        @if (preview.warning; as warning) {
          <p cvlNote="warning"><cvl-icon name="lucideTriangleAlert" size="14" />{{ warning }}</p>
        }
        <ng-content />
        @for (field of bundle.fields(); track field[0]) {
          @let name = field[0];
          @let asked = field[1];
          @let label = (asked['title'] || name) + (asked['required'] ? ' *' : '');
          @if (asked['type'] === 'boolean') {
            <label cvlChoice>
              <input
                cvlCheckbox
                type="checkbox"
                [checked]="bundle.form()[name] === true"
                (change)="set(name, $any($event.target).checked)"
              />
              <span>{{ label }}</span>
              @if (asked['description']) {
                <span class="cvl-hint">{{ asked['description'] }}</span>
              }
            </label>
          } @else {
            <cvl-field [label]="label" [hint]="$any(asked['description'])">
              <input
                cvlInput
                autocomplete="off"
                [type]="asked['sensitive'] ? 'password' : 'text'"
                [value]="bundle.form()[name] ?? ''"
                (input)="set(name, $any($event.target).value)"
              />
            </cvl-field>
          }
        }
      </div>
    }
  `,
})
export class BundleForm {
  /**
   * Owned by the parent. No value is copied out of it here, so what the parent reads from the
   * draft is what was typed.
   */
  readonly draft = input.required<BundleDraft>();
  /**
   * Seen only while no file name is known and nothing is being read.
   */
  readonly chooseLabel = input('Choose file');

  /**
   * Checkboxes hand over a boolean, all other inputs their raw text, neither trimmed nor
   * converted: a typed 5 is stored as '5'.
   */
  protected set(name: string, value: string | boolean): void {
    // A signal compares by identity, so changing the old object in place would notify nobody. From
    // { a: 'x' }, set('b', true) makes { a: 'x', b: true }.
    this.draft().form.update((form) => ({ ...form, [name]: value }));
  }
}
