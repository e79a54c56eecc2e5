/*
 * Creates a component inside a wrapper of its own, attaches it to the application's change
 * detection and returns the function that takes both away again.
 */
import { type ApplicationRef, createComponent, type Injector, type Type } from '@angular/core';
import type { Teardown } from '../options.ts';

/** Shows a component in an element that the editor gives. Its inputs are set once. */
export function mountInEditor(
  application: ApplicationRef,
  elementInjector: Injector,
  container: HTMLElement,
  component: Type<unknown>,
  inputs: Readonly<Record<string, unknown>>,
): Teardown {
  const wrapper = document.createElement('div');
  wrapper.style.display = 'contents';
  container.append(wrapper);
  const mounted = createComponent(component, { environmentInjector: application.injector, elementInjector });
  wrapper.append(mounted.location.nativeElement as HTMLElement);
  // Comes before the first detection below, because reading a required input that has no value
  // throws an error.
  for (const [name, value] of Object.entries(inputs)) mounted.setInput(name, value);
  application.attachView(mounted.hostView);
  mounted.changeDetectorRef.detectChanges();
  return () => {
    mounted.destroy();
    wrapper.remove();
  };
}
