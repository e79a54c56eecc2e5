import { Component, computed, input, linkedSignal } from '@angular/core';
import { TABS } from '../../../ui/tabs/tabs.ts';
import type { LedgerStep } from './step-blocks.ts';
import { hasInput } from './tool-steps.ts';

/** What a step was given and what came of it, word for word. */
@Component({
  selector: 'cvl-step-detail',
  imports: [TABS],
  host: { class: 'cvl-step-detail' },
  template: `
    <div cvlTabs [value]="tab()" (valueChange)="tab.set($event)">
      <div class="flex items-center">
        <div cvlTabList variant="small" aria-label="Step detail">
          @if (input()) {
            <button cvlTab="input">Input</button>
          }
          <button cvlTab="result" [class.text-destructive]="failed()">{{ resultTab() }}</button>
        </div>
        <span class="cvl-label text-end font-mono text-tiny text-muted-foreground">{{ rawName() }}</span>
      </div>
      @if (input(); as input) {
        <pre cvlTabPanel="input" tabindex="0">{{ input }}</pre>
      }
      <pre cvlTabPanel="result" tabindex="0">{{ result() }}</pre>
    </div>
  `,
})
export class StepDetail {
  readonly step = input.required<LedgerStep>();
  readonly failed = input(false);
  protected readonly tab = linkedSignal({ source: this.failed, computation: () => 'result' });
  readonly #tool = computed(() => {
    const step = this.step();
    return step.kind === 'tool' ? step.tool : null;
  });
  protected readonly rawName = computed(() => this.#tool()?.name);
  protected readonly input = computed(() => {
    const tool = this.#tool();
    return tool && hasInput(tool) ? tool.input : '';
  });
  protected readonly resultTab = computed(() => (!this.#tool() ? 'Reasoning' : this.failed() ? 'Error' : 'Result'));
  protected readonly result = computed(() => {
    const step = this.step();
    if (step.kind === 'reasoning') return step.text;
    return this.failed() ? step.tool.errorText : step.tool.output;
  });
}
