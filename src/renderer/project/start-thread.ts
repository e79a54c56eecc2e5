import { Component, computed, type WritableSignal } from '@angular/core';
import { AgentPickerComponent } from '../parts/chat/composer/agent-picker.ts';
import { Button } from '../ui/controls/button.ts';
import { Field } from '../ui/controls/field.ts';
import { TextInput } from '../ui/controls/input.ts';
import { DIALOG, injectDialog } from '../ui/overlays/dialog.ts';

export interface NewThread {
  title: string;
  prompt: string;
  agent: string;
}

/** A piece of work that the person hands out. */
@Component({
  selector: 'cvl-project-start-thread-dialog',
  imports: [AgentPickerComponent, Button, DIALOG, Field, TextInput],
  template: `
    @let written = draft();
    <h2 cvlDialogTitle>Start a thread</h2>
    <p>A thread does one piece of work in its own conversation and reports back to the coordinator.</p>
    <div class="mt-4 grid grid-cols-1 gap-4">
      <cvl-field label="Title">
        <input
          cvlInput
          placeholder="What the thread is for"
          [value]="written.title"
          (input)="write({ title: $any($event.target).value })"
        />
      </cvl-field>
      <cvl-field label="Brief">
        <textarea
          cvlInput
          rows="5"
          placeholder="Everything the thread needs to know. It has not read this conversation."
          [value]="written.prompt"
          (input)="write({ prompt: $any($event.target).value })"
        ></textarea>
      </cvl-field>
      <div class="cvl-field">
        <span class="font-medium">Who</span>
        <cvl-agent-picker [value]="written.agent" (valueChange)="write({ agent: $event })" />
      </div>
    </div>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="!canStart()" (click)="start()">Start thread</button>
    </footer>
  `,
})
export class ProjectStartThreadDialogComponent {
  /** The owner keeps what is written, in case the dialog closes too early or the thread may not start. */
  protected readonly dialog = injectDialog<WritableSignal<NewThread>, NewThread>();
  protected readonly draft = this.dialog.context;
  protected readonly canStart = computed(() => {
    const { title, prompt, agent } = this.draft();
    return Boolean(title.trim() && prompt.trim() && agent);
  });

  protected write(changes: Partial<NewThread>): void {
    this.draft.update((draft) => ({ ...draft, ...changes }));
  }

  protected start(): void {
    const { title, prompt, agent } = this.draft();
    this.dialog.close({ title: title.trim(), prompt: prompt.trim(), agent });
  }
}
