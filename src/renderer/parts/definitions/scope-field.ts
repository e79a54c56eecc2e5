import {
  booleanAttribute,
  ChangeDetectorRef,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  output,
} from '@angular/core';
import type { DefinitionScope } from '@corvelane/protocol';
import { Select } from '../../ui/controls/select.ts';
import { SCOPE_OPTIONS } from '../../ui/format/files.ts';
import { type DefinitionKind, DefinitionMoveService } from './definition-move-service.ts';

/** Who has an agent, skill or connector. One that exists already moves at once, after a question. */
@Component({
  selector: 'cvl-scope-field',
  imports: [Select],
  host: { class: 'cvl-field', '[attr.data-beside]': "beside() ? '' : null" },
  template: `
    <label [attr.for]="inputId()">Shared with</label>
    <button
      cvlSelect
      [id]="inputId()"
      [attr.aria-describedby]="inputId() + '-hint'"
      [disabled]="disabled()"
      [options]="choices"
      [value]="shown()"
      (valueChange)="pick($event)"
    ></button>
    <span class="cvl-hint" [id]="inputId() + '-hint'">{{ hint() }}</span>
  `,
})
export class ScopeFieldComponent {
  readonly value = input.required<DefinitionScope>();
  readonly inputId = input('definition-scope');
  /** Where the definition is; null while it is still to be created. */
  readonly path = input<string | null>(null);
  readonly name = input('');
  readonly what = input<DefinitionKind>('agent');
  readonly disabled = input(false, { transform: booleanAttribute });
  /** Its control stands beside its words, as in a settings row. */
  readonly beside = input(false, { transform: booleanAttribute });
  /** For a definition that is still to be created. */
  readonly valueChange = output<DefinitionScope>();
  /** The new path of one that was moved. */
  readonly moved = output<string>();

  readonly #mover = inject(DefinitionMoveService);
  readonly #changes = inject(ChangeDetectorRef);
  protected readonly choices = SCOPE_OPTIONS.map(({ scope, label }) => ({ value: scope, label }));
  protected readonly shown = linkedSignal(this.value);
  protected readonly hint = computed(() => SCOPE_OPTIONS.find(({ scope }) => scope === this.shown())?.hint ?? '');

  protected async pick(scope: DefinitionScope | null | undefined): Promise<void> {
    if (!scope || scope === this.shown()) return;
    this.shown.set(scope);
    const path = this.path();
    if (path === null) return this.valueChange.emit(scope);
    this.#changes.detectChanges(); // the select must have shown the choice to take it back
    const moved = await this.#mover.move(path, this.name(), this.what());
    if (moved === null) this.shown.set(this.value());
    else this.moved.emit(moved);
  }
}
