import { bootstrapApplication } from '@angular/platform-browser';
import { AppComponent } from './app/app.ts';
import { appConfig } from './app/config.ts';
import { useLoadableFontSources } from './app/fonts/loadable-source.ts';
import { saveBeforeClosing } from './app/start/save-before-closing.ts';

// Set by the build, which thereby leaves the gallery out of a released application.
declare const ngDevMode: unknown;

/** Where the whiteboard finds its fonts. */
Object.assign(globalThis, { EXCALIDRAW_ASSET_PATH: new URL('./', document.baseURI).href });
useLoadableFontSources(globalThis, document.baseURI);
saveBeforeClosing(globalThis);

const started =
  ngDevMode && location.pathname === '/gallery'
    ? import('./gallery/start.ts').then((gallery) => gallery.start())
    : bootstrapApplication(AppComponent, appConfig);
started.catch(console.error);
