import { Component, computed, inject, signal } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attentionErrorSentence } from '../../app/sync/cloud-refusals.ts';
import { Button } from '../../ui/controls/button.ts';
import { Field } from '../../ui/controls/field.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { cloudChanges } from './cloud-changes.ts';

export interface KeepBoth {
  id: string;
  name: string;
}

/** Asks for the name under which the person's version is saved beside the other one. */
@Component({
  selector: 'cvl-keep-both-dialog',
  imports: [Button, DIALOG, Field, TextInput],
  template: `
    <h2 cvlDialogTitle class="mb-3">Keep both</h2>
    <cvl-field label="Name" [error]="refusal()">
      <input
        cvlInput
        autocomplete="off"
        [value]="name()"
        (input)="name.set($any($event.target).value)"
        (keydown.enter)="keep()"
      />
    </cvl-field>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!canKeep()" (click)="keep()">Keep both</button>
    </footer>
  `,
})
export class KeepBothDialogComponent {
  protected readonly dialog = injectDialog<KeepBoth, boolean>();
  readonly #changes = cloudChanges(inject(EngineService));
  readonly #busy = signal(false);
  protected readonly name = signal(this.dialog.context.name);
  protected readonly refusal = signal<string | null>(null);
  protected readonly canKeep = computed(() => !this.#busy() && this.name().trim() !== '');

  protected async keep(): Promise<void> {
    if (!this.canKeep()) return;
    this.#busy.set(true);
    this.refusal.set(null);
    try {
      await this.#changes.cloudAttend(this.dialog.context.id, 'keep_both', this.name().trim());
      this.dialog.close(true);
    } catch (error) {
      this.refusal.set(attentionErrorSentence(error));
    } finally {
      this.#busy.set(false);
    }
  }
}
