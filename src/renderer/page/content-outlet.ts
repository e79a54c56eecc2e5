import {
  type Binding,
  Directive,
  effect,
  inject,
  input,
  inputBinding,
  output,
  outputBinding,
  reflectComponentType,
  type Type,
  untracked,
  ViewContainerRef,
} from '@angular/core';
import { contents } from './contents.ts';
import type { PluginFileView } from './plugins-in-page.ts';

/** Shows a pane's folder, canvas or file in this place as soon as the code for it is loaded. */
@Directive({ selector: '[cvlContent]' })
export class ContentOutlet {
  readonly kind = input.required<keyof typeof contents>({ alias: 'cvlContent' });
  readonly islandId = input.required<string>();
  readonly path = input.required<string>();
  readonly pluginView = input<PluginFileView | null>(null);
  readonly openAsText = output();

  readonly #inputs: Readonly<Record<string, () => unknown>> = {
    path: this.path,
    file: this.path,
    islandId: this.islandId,
    pluginId: () => this.pluginView()?.pluginId,
    viewId: () => this.pluginView()?.viewId,
  };

  constructor() {
    const view = inject(ViewContainerRef);
    effect((onCleanup) => {
      const load = contents[this.kind()];
      let wanted = true;
      onCleanup(() => {
        wanted = false;
        view.clear();
      });
      void load().then((component) => {
        if (wanted) untracked(() => view.createComponent(component, { bindings: this.#bindingsOf(component) }));
      });
    });
  }

  #bindingsOf(component: Type<unknown>): Binding[] {
    const { inputs, outputs } = reflectComponentType(component)!;
    return [
      ...inputs.flatMap(({ templateName }) => {
        const value = this.#inputs[templateName];
        return value ? [inputBinding(templateName, value)] : [];
      }),
      ...outputs
        .filter(({ templateName }) => templateName === 'openAsText')
        .map(({ templateName }) => outputBinding(templateName, () => this.openAsText.emit())),
    ];
  }
}
