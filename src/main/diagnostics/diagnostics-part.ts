/*
 * Answers the window's requests for machine figures, an exported or copied description, the logs
 * folder and a problem report. Descriptions are gathered afresh for each request and pass through
 * `asText`, and log lines that leave by clipboard or mail pass through `logToSend`. The export
 * holds the description alone, the clipboard gets description and log, and the report gets
 * installation figures and a shorter log. Where no program opens the folder or the report, the
 * handler throws, so the request fails visibly.
 */
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { askPath, openFile, openOutside, revealFile } from '@corvelane/desktop';
import { writeFileAtomic } from '@corvelane/storage/atomic-write';
import { handleIpc } from '../ipc/handle-ipc.ts';
import { logFilePath, logTail } from '../log/log-file.ts';
import { withPlainAddresses } from '../log/plain-addresses.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { copyText } from './copy-text.ts';
import { diagnostics, installation } from './diagnostics.ts';
import { machineResources } from './machine-resources.ts';
import { problemReportUrl } from './problem-report.ts';
import { ProcessList } from './process-list.ts';

const COPIED_LINES = 200;
/**
 * Fewer than for the clipboard, because a report carries its lines inside an address.
 */
const REPORTED_LINES = 50;

/** What helps when something is wrong: figures of the machine, the log, and a description to send along. */
export function diagnosticsPart(shell: Shell): ShellPart {
  const log = logFilePath(shell.userData);
  // Created once and handed to each reading, so the list outlives a single request.
  const processes = new ProcessList();
  const asText = async (): Promise<string> =>
    withPlainAddresses(`${JSON.stringify(await diagnostics(shell), null, 2)}\n`);
  // The tail is cut first, so only the lines that will be sent are searched for names.
  const logToSend = async (lines: number): Promise<string> => {
    // It looks through the workspace and its trash, and the shell starts without the code for that.
    const { withoutFileNames } = await import('./without-file-names.ts');
    return withoutFileNames(await logTail(log, lines), shell);
  };
  return {
    channels(wire) {
      handleIpc(wire, 'machine-resources', () => machineResources(processes, join(shell.userData, 'browser')));
      handleIpc(wire, 'export-diagnostics', async ({ window }) => {
        // The first ten characters of the ISO time are the day in UTC, which can differ from the
        // local day around midnight.
        const name = `corvelane-diagnostics-${new Date().toISOString().slice(0, 10)}.json`;
        const file = await askPath({
          want: 'new-file',
          title: 'Export diagnostics',
          start: join(homedir(), 'Downloads', name),
          kinds: [{ label: 'JSON', extensions: ['json'] }],
          over: window,
        });
        // Cancelling the dialog gives null, before anything has been gathered or written.
        if (!file) return null;
        await writeFileAtomic(file, await asText());
        // Not awaited: the file is complete by now, and its path can be returned without waiting
        // for a file manager.
        void revealFile(file);
        return file;
      });
      handleIpc(wire, 'copy-diagnostics', async () => {
        // The description is finished before the log is read, so lines logged while gathering it
        // can still be in the tail.
        await copyText(`${await asText()}\n${await logToSend(COPIED_LINES)}`);
      });
      handleIpc(wire, 'open-logs-folder', async () => {
        // The folder may not exist yet, and `recursive` also keeps this from failing when it does.
        await mkdir(dirname(log), { recursive: true });
        if (!(await openFile(dirname(log)))) throw new Error('No program opened the logs folder.');
      });
      handleIpc(wire, 'report-problem', async () => {
        // Takes only the installation figures, so neither workspace sizes nor settings go into the
        // mail.
        const url = problemReportUrl(await installation(shell.main), await logToSend(REPORTED_LINES));
        if (!(await openOutside(url))) throw new Error('No program opened the report.');
      });
    },
  };
}
