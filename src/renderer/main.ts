import { bootstrapApplication } from '@angular/platform-browser';
import { App } from './app/app.ts';
import { appConfig } from './app/config.ts';

bootstrapApplication(App, appConfig).catch(console.error);
