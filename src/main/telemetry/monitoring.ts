import { buildConfig } from '@corvelane/shared/build-config';
import { decideMonitoring, monitoringAvailable, type Monitoring } from '@corvelane/shared/monitoring';
import { tagRpcError, type CrashEvent, type CrashHint } from '@corvelane/shared/rpc-error-tags';
import { scrubPaths, type ScrubPlaces } from '@corvelane/shared/scrub-paths';
import { Mutex } from '@corvelane/protocol/util/mutex';
import type { TelemetryConsent } from './consent.ts';

const CLOSE_MS = 2_000;

export interface CrashReportClient {
  start(options: {
    destination: string;
    release: string;
    tags: Record<string, string>;
    /** Whether it may count the runs of the application. */
    sessions: boolean;
    /** Sees each report before it leaves, and drops it by answering null. */
    beforeSend: (event: CrashEvent, hint: CrashHint) => CrashEvent | null;
  }): void;
  close(atMostMs: number): Promise<unknown>;
}

export interface AnalyticsClient {
  enable(on: boolean): void;
  capture(installId: string, event: string, properties: Record<string, string>): void;
  flush(): Promise<unknown>;
  shutdown(atMostMs: number): Promise<unknown>;
}

interface MonitoringOptions {
  isPackaged: boolean;
  version: string;
  build?: typeof buildConfig;
  /** Asked for each report, since the workspace may have been chosen meanwhile. */
  places: () => ScrubPlaces;
  /** A build that is given the address of a service also provides its client. */
  loadCrashReports?: () => Promise<CrashReportClient>;
  loadAnalytics?: (key: string, address: string) => Promise<AnalyticsClient>;
}

const missing = (): Promise<never> => Promise.reject(new Error('This build has no client for that service.'));

/** Reports failures and use of the shell to the services that the build names, as far as the person agrees. */
export class ShellMonitoring {
  readonly #options: Required<MonitoringOptions>;
  readonly #turns = new Mutex();
  #crashReports: CrashReportClient | null = null;
  #analytics: AnalyticsClient | null = null;
  #launchTold = false;
  #inForce: Monitoring = { crashReports: false, analytics: false };

  constructor(options: MonitoringOptions) {
    this.#options = { build: buildConfig, loadCrashReports: missing, loadAnalytics: missing, ...options };
  }

  /** Answers what is reported from now on. Where that fails, it is what was reported before. */
  apply(consent: TelemetryConsent): Promise<Monitoring> {
    return this.#turns.run(async () => {
      try {
        await this.#follow(consent);
      } catch (error) {
        console.error('telemetry: monitoring could not be applied', error);
      }
      return this.#inForce;
    });
  }

  /** Waits for what has not left yet, for a moment. */
  stop(): Promise<void> {
    return this.#turns.run(async () => {
      const closing = [this.#analytics?.shutdown(CLOSE_MS), this.#crashReports?.close(CLOSE_MS)];
      this.#analytics = this.#crashReports = null;
      await Promise.all(closing.flatMap((each) => each ?? []));
    });
  }

  async #follow(consent: TelemetryConsent): Promise<void> {
    const { isPackaged, build, loadAnalytics } = this.#options;
    const available = monitoringAvailable(isPackaged, build);
    if (available.analytics) this.#analytics ??= await loadAnalytics(build.analyticsKey, build.analyticsAddress);
    if (available.crashReports) this.#crashReports ??= await this.#startCrashReports(consent.crashReports);
    this.#inForce = decideMonitoring(isPackaged, consent, build);
    this.#analytics?.enable(this.#inForce.analytics);
    if (this.#inForce.analytics && !this.#launchTold) this.#tellLaunch(consent.installId);
  }

  async #startCrashReports(sessions: boolean): Promise<CrashReportClient> {
    const { build, version, places, loadCrashReports } = this.#options;
    const client = await loadCrashReports();
    client.start({
      destination: build.crashReportDestination,
      release: `corvelane@${version}`,
      tags: { arch: process.arch },
      sessions,
      beforeSend: (event, hint) => (this.#inForce.crashReports ? scrubPaths(tagRpcError(event, hint), places()) : null),
    });
    return client;
  }

  #tellLaunch(installId: string): void {
    this.#launchTold = true;
    this.#analytics?.capture(installId, 'app_launched', { version: this.#options.version, arch: process.arch });
    this.#analytics
      ?.flush()
      .catch((error: unknown) => console.warn('telemetry: the launch event could not be sent', error));
  }
}
