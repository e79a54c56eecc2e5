import type { installation } from './diagnostics.ts';

/** Whoever hands out a build names their own mailbox. */
const SUPPORT = 'support@corvelane.example';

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
    log,
  ];
  const subject = `Corvelane ${app.version}: problem report`;
  return `mailto:${SUPPORT}?subject=${encoded(subject)}&body=${encoded(body.join('\n'))}`;
}

/** Mail knows only one kind of line end. Half characters, which a cut log may hold, could not be encoded. */
const encoded = (text: string): string => encodeURIComponent(text.toWellFormed().replace(/\r?\n/g, '\r\n'));
