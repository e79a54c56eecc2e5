import { DestroyRef, effect, inject, Service, untracked } from '@angular/core';
import { AccountService } from '../account/account-service.ts';
import { BRIDGE } from '../bridge.ts';
import { inBackground } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { MonitoringService } from '../monitoring/monitoring-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { WindowStart } from './window-start.ts';

/** Knows when the person has found a way to reach a model, and when one may have come or gone. */
@Service()
export class ProviderWatch {
  readonly #settings = inject(SettingsService);
  #aiWasMissing = false;

  constructor() {
    const engine = inject(EngineService);
    const account = inject(AccountService);
    const start = inject(WindowStart);
    const monitoring = inject(MonitoringService);
    const look = (): void => inBackground('Looking for an AI provider', this.#settings.refreshProviderConfigured());
    effect(() => {
      account.user();
      engine.modelCatalog();
      untracked(look);
    });
    inject(DestroyRef).onDestroy(inject(BRIDGE).onKeychainOpened(look));
    effect(() => {
      const configured = this.#settings.providerConfigured();
      if (start.onboarding() !== false || !this.#settings.providerChecked()) return;
      if (configured && this.#aiWasMissing)
        monitoring.capture('ai_connected', { source: untracked(() => this.aiSource()) });
      this.#aiWasMissing = !configured;
    });
  }

  aiSource(): 'corvelane' | 'plan' | 'key' {
    if (this.#settings.corvelaneAiConnected()) return 'corvelane';
    return this.#settings.planConnected() ? 'plan' : 'key';
  }
}
