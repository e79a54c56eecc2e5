import { homedir } from 'node:os';
import { tagRpcError, type CrashEvent, type CrashHint } from '@corvelane/shared/rpc-error-tags';
import { rewriteStrings, textScrubber } from '@corvelane/shared/scrub-paths';
import type { Secrets } from './secrets.ts';

/** The client of the service that collects reports of crashes. */
interface CrashReporter {
  /** The hook sees each report before it leaves, and drops it by answering nothing. */
  init(options: { beforeSend: (event: CrashEvent, hint: CrashHint) => CrashEvent | null }): void;
}

export const loadCrashReporter = (): Promise<CrashReporter> =>
  Promise.reject(new Error('this build has no crash reports'));

interface WorkerMonitoring {
  start(): Promise<void>;
  /** The person's decision, in force from the next report on. */
  setCrashReports(on: boolean): void;
}

export function createWorkerMonitoring(
  crashReports: boolean,
  workspaceRoots: readonly string[],
  secrets: Pick<Secrets, 'hide'>,
  load: () => Promise<CrashReporter>,
): WorkerMonitoring {
  let isOn = crashReports;
  let isStarted = false;
  return {
    async start() {
      if (isStarted) return;
      isStarted = true;
      const reporter = await load();
      const scrub = textScrubber({ home: homedir(), workspaceRoots });
      reporter.init({
        beforeSend(event, hint) {
          if (!isOn) return null;
          const tagged = tagRpcError(event, hint);
          rewriteStrings(tagged, (text) => scrub(secrets.hide(text)));
          return tagged;
        },
      });
    },
    setCrashReports(on) {
      isOn = on;
    },
  };
}
