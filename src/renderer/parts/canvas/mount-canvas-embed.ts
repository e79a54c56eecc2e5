import type { ApplicationRef, Injector } from '@angular/core';
import { mountInEditor } from '../editor/controls/mount-in-editor.ts';
import type { Teardown } from '../editor/options.ts';

/** Shows a canvas in an element that the editor gives, as soon as the whiteboard is loaded. */
export function mountCanvasEmbed(
  application: ApplicationRef,
  injector: Injector,
  host: HTMLElement,
  path: string,
): Teardown {
  let unmount: Teardown | undefined;
  let ended = false;
  import('./canvas-embed.ts').then(
    ({ CanvasEmbedComponent }) => {
      if (!ended) unmount = mountInEditor(application, injector, host, CanvasEmbedComponent, { path });
    },
    () => (host.textContent = path),
  );
  return () => {
    ended = true;
    unmount?.();
  };
}
