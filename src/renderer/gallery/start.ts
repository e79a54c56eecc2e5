import { bootstrapApplication } from '@angular/platform-browser';
import { provideRouter } from '@angular/router';
import { provideKit } from '../ui/kit.ts';
import { Gallery } from './gallery.ts';

/** Shows the gallery in place of the application, which needs a shell and an engine. */
export function start(): Promise<unknown> {
  document.body.replaceChildren(document.createElement('cvl-gallery'));
  return bootstrapApplication(Gallery, { providers: [provideRouter([{ path: '**', children: [] }]), provideKit()] });
}
