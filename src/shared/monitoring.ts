/*
 * Decides separately for crash reports and analytics whether they may be sent. Each needs a
 * packaged build whose setting for it is not empty, and then the person's consent, which cannot
 * switch on what the build lacks.
 */
import { buildConfig } from './build-config.ts';

export interface Monitoring {
  crashReports: boolean;
  analytics: boolean;
}
type Keys = Pick<typeof buildConfig, 'crashReportDestination' | 'analyticsKey'>;

/** What this build could send at all. */
export const monitoringAvailable = (isPackaged: boolean, keys: Keys = buildConfig): Monitoring => ({
  crashReports: isPackaged && keys.crashReportDestination !== '',
  analytics: isPackaged && keys.analyticsKey !== '',
});

/** What it may send, since the person agreed. */
export function decideMonitoring(isPackaged: boolean, consent: Monitoring, keys: Keys = buildConfig): Monitoring {
  const available = monitoringAvailable(isPackaged, keys);
  return {
    crashReports: available.crashReports && consent.crashReports,
    analytics: available.analytics && consent.analytics,
  };
}
