import { buildConfig } from '@corvelane/shared/build-config';
import type { Bridge } from '../bridge.ts';
import type { Toasts } from '../engine/toasts.ts';
import type { UpdatesService } from '../updates/updates-service.ts';

type Shell = Pick<
  Bridge,
  'checkForUpdates' | 'exportDiagnostics' | 'copyDiagnostics' | 'openLogsFolder' | 'reportProblem'
>;

/** What is there for a person whose application does not do what it should, or is too old. */
export function helpActions(bridge: Shell, toast: Toasts, updates: Pick<UpdatesService, 'engage'>) {
  const telling = (failure: string, work: () => Promise<unknown>) => async (): Promise<void> => {
    try {
      await work();
    } catch (error) {
      console.error(failure, error);
      toast.error(failure);
    }
  };
  // The shell shows it in the browser instead.
  const openSite = (page: string) => (): void => void open(buildConfig.website + page, '_blank', 'noopener');

  return {
    checkForUpdates: telling('The update check could not be started.', async () => {
      updates.engage();
      const { status } = await bridge.checkForUpdates();
      if (status === 'up-to-date') toast.info('Corvelane is up to date.');
      if (status === 'disabled') toast.info('Updates run only in the installed app.');
      if (status === 'error') toast.error('The update check failed. Check your connection and try again.');
    }),
    debugInfo: telling('The diagnostics file could not be written.', async () => {
      const path = await bridge.exportDiagnostics();
      if (path !== null) toast.success(`Diagnostics written to ${path}.`);
    }),
    copyDiagnostics: telling('Diagnostics could not be copied.', async () => {
      await bridge.copyDiagnostics();
      toast.success('Diagnostics copied.');
    }),
    openLogs: telling('The logs folder could not be opened.', () => bridge.openLogsFolder()),
    reportProblem: telling('The report could not be opened.', () => bridge.reportProblem()),
    privacyPolicy: openSite('/privacy'),
    termsOfService: openSite('/terms'),
  };
}
