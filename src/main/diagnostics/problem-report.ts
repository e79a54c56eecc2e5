import type { installation } from './diagnostics.ts';

/** Whoever hands out a build names their own mailbox. */
const SUPPORT = 'support@corvelane.example';

/** The system takes only so much for starting a program, and mail programs take less. */
const MOST_CHARS = 16_000;
const LONGEST_LINE = 500;

type Installation = Awaited<ReturnType<typeof installation>>;

/** A mail to the people behind the application, ready to be written. */
export function problemReportUrl({ app, runtime }: Installation, log: string): string {
  const { platform, osVersion, arch } = runtime;
  const body = [
    'What happened:',
    '',
    '',
    `Version ${app.version} on ${platform} ${osVersion} (${arch})`,
    '',
    'Recent log:',
    '',
  ];
  const subject = `Corvelane ${app.version}: problem report`;
  const url = `mailto:${SUPPORT}?subject=${encoded(subject)}&body=${encoded(body.join('\n'))}`;
  return url + lastLines(log, MOST_CHARS - url.length);
}

/** As many of the last lines as there is room for, encoded. */
function lastLines(log: string, room: number): string {
  let lines = '';
  for (const line of log.split('\n').toReversed()) {
    const short = line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line;
    const longer = encoded(lines ? `${short}\n` : short) + lines;
    if (longer.length > room) break;
    lines = longer;
  }
  return lines;
}

/** Mail knows only one kind of line end. Half characters, which a cut log may hold, could not be encoded. */
const encoded = (text: string): string => encodeURIComponent(text.toWellFormed().replace(/\r?\n/g, '\r\n'));
