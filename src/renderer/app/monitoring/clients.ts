import { InjectionToken } from '@angular/core';
import { buildConfig } from '@corvelane/shared/build-config';
import type { CrashEvent, CrashHint } from '@corvelane/shared/rpc-error-tags';
import type { AnalyticsOptions } from './analytics-options.ts';

export interface AnalyticsClient {
  initialise(key: string, options: AnalyticsOptions): void;
  optIn(): void;
  optOut(): void;
  capture(event: string, properties: Readonly<Record<string, unknown>>): void;
}

export interface CrashReportClient {
  /** `beforeSend` sees each report before it leaves, and drops it by answering null. */
  start(options: { integrations: []; beforeSend: (event: CrashEvent, hint: CrashHint) => CrashEvent | null }): void;
}

// A build that is given the address of a service also provides the loader of its client, as a chunk of its own.
const missing = (client: string) => () => Promise.reject(new Error(`This build has no client for ${client}.`));

export const LOAD_ANALYTICS = new InjectionToken<() => Promise<AnalyticsClient>>('analytics client', {
  factory: () => missing('analytics'),
});
export const LOAD_CRASH_REPORTS = new InjectionToken<() => Promise<CrashReportClient>>('crash report client', {
  factory: () => missing('crash reports'),
});
export const BUILD_CONFIG = new InjectionToken<Readonly<typeof buildConfig>>('build configuration', {
  factory: () => buildConfig,
});
