import { inject, Service, signal } from '@angular/core';
import type { TelemetryConsent } from '@corvelane/shared/bridge/system';
import { BRIDGE } from '../bridge.ts';

/** What the person lets this device send about the application's failures and use. The shell keeps it. */
@Service()
export class TelemetrySettingsService {
  readonly #telemetry = inject(BRIDGE).telemetry;
  readonly #crashReports = signal(true);
  readonly #analytics = signal(true);
  readonly #installId = signal('');

  readonly crashReports = this.#crashReports.asReadonly();
  readonly analytics = this.#analytics.asReadonly();
  /** Empty until the stored choice is known. */
  readonly installId = this.#installId.asReadonly();

  async load(): Promise<TelemetryConsent> {
    return this.#take(await this.#telemetry.get());
  }

  async set(switches: Partial<Pick<TelemetryConsent, 'crashReports' | 'analytics'>>): Promise<void> {
    const held = { crashReports: this.#crashReports(), analytics: this.#analytics() };
    this.#take(await this.#telemetry.set({ ...held, ...switches }));
  }

  #take(consent: TelemetryConsent): TelemetryConsent {
    this.#crashReports.set(consent.crashReports);
    this.#analytics.set(consent.analytics);
    this.#installId.set(consent.installId);
    return consent;
  }
}
