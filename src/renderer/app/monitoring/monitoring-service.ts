import { effect, inject, Service, untracked } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import type { TelemetryConsent } from '@corvelane/shared/bridge/system';
import type { AppState } from '@corvelane/shared/bridge/window';
import { decideMonitoring, monitoringAvailable } from '@corvelane/shared/monitoring';
import type { ScrubPlaces } from '@corvelane/shared/scrub-paths';
import { type AnalyticsClient, BUILD_CONFIG, LOAD_ANALYTICS, LOAD_CRASH_REPORTS } from './clients.ts';
import { type PageAddress, pageAddresses, routePatternOf } from './page-addresses.ts';
import { TelemetrySettingsService } from './telemetry-settings-service.ts';

/** Reports failures and use to the services that the build names, as far as the person agrees. */
@Service()
export class MonitoringService {
  readonly #settings = inject(TelemetrySettingsService);
  readonly #build = inject(BUILD_CONFIG);
  readonly #loadAnalytics = inject(LOAD_ANALYTICS);
  readonly #loadCrashReports = inject(LOAD_CRASH_REPORTS);
  readonly #addresses = pageAddresses();
  #isPackaged = false;
  #homeDir = '';
  #workspaceRoots: readonly string[] = [];
  #analytics: AnalyticsClient | undefined;
  #analyticsOn = false;
  #crashReportsStarted = false;
  #sendingCrashReports = false;
  #applied: Promise<unknown> = Promise.resolve();

  constructor() {
    const router = inject(Router);
    router.events.subscribe((event) => {
      if (!(event instanceof NavigationEnd)) return;
      this.#addresses.remember(location.href, routePatternOf(router.routerState.snapshot.root));
      if (event.id !== 1) this.capture('$pageview');
    });
    effect(() => {
      const { crashReports, analytics, installId } = this.#settings;
      const consent = {
        version: 2,
        crashReports: crashReports(),
        analytics: analytics(),
        installId: installId(),
      } as const;
      if (!this.#isPackaged || !consent.installId) return;
      untracked(() => this.apply(consent)).catch((error: unknown) =>
        console.error('telemetry: monitoring could not follow the consent change', error),
      );
    });
  }

  async start({ isPackaged, homeDir, personalRoot, workspacePath }: AppState): Promise<void> {
    this.#isPackaged = isPackaged;
    this.#homeDir = homeDir;
    this.#workspaceRoots = [personalRoot, ...(workspacePath === null ? [] : [workspacePath])];
    await this.apply(await this.#settings.load());
  }

  /** From now on reports do not name what lies in this folder. */
  workspaceOpened(folder: string): void {
    this.#workspaceRoots = [...this.#workspaceRoots, folder];
  }

  /** One choice after the other, so that the last one counts. */
  apply(consent: TelemetryConsent): Promise<void> {
    const applied = this.#applied.then(() => this.#follow(consent));
    this.#applied = applied.catch(() => {});
    return applied;
  }

  capture(event: string, properties: Readonly<Record<string, unknown>> = {}): void {
    if (this.#analyticsOn) this.#analytics?.capture(event, properties);
  }

  addressOf(address: string): PageAddress {
    return this.#addresses.of(address);
  }

  isWindowAddress(address: string): boolean {
    return address.split('#')[0] === location.href.split('#')[0];
  }

  placesWithAddresses(): ScrubPlaces {
    const address = (told: string): string => this.addressOf(told).url;
    return { home: this.#homeDir, workspaceRoots: this.#workspaceRoots, address };
  }

  async #follow(consent: TelemetryConsent): Promise<void> {
    const available = monitoringAvailable(this.#isPackaged, this.#build);
    const decided = decideMonitoring(this.#isPackaged, consent, this.#build);
    this.#sendingCrashReports = decided.crashReports;
    if (decided.analytics && !this.#analytics) await this.#startAnalytics(consent.installId);
    if (this.#analytics && decided.analytics !== this.#analyticsOn) {
      this.#analyticsOn = decided.analytics;
      if (decided.analytics) this.#analytics.optIn();
      else this.#analytics.optOut();
    }
    if (available.crashReports && !this.#crashReportsStarted) await this.#startCrashReports();
  }

  async #startAnalytics(installId: string): Promise<void> {
    const [client, { analyticsOptions }] = await Promise.all([this.#loadAnalytics(), import('./analytics-options.ts')]);
    client.initialise(this.#build.analyticsKey, analyticsOptions(this.#build.analyticsAddress, installId, this));
    this.#analytics = client;
  }

  async #startCrashReports(): Promise<void> {
    this.#crashReportsStarted = true;
    const [client, { scrubPaths }, { tagRpcError }] = await Promise.all([
      this.#loadCrashReports(),
      import('@corvelane/shared/scrub-paths'),
      import('@corvelane/shared/rpc-error-tags'),
    ]);
    client.start({
      integrations: [],
      beforeSend: (event, hint) =>
        this.#sendingCrashReports ? scrubPaths(tagRpcError(event, hint), this.placesWithAddresses()) : null,
    });
  }
}
