/*
 * Turns three kinds of browser events into one call with a level and a line of text. The two
 * Runtime events arrive only if the session's Runtime domain is enabled, which is left to the
 * caller.
 */
import type { Session } from '../browser/pipe.ts';

export type MessageLevel = 'warning' | 'error';

interface Value {
  value?: unknown;
  description?: string;
}

/**
 * Types and levels without an entry, such as log or info, are dropped.
 */
const LEVELS: Readonly<Record<string, MessageLevel>> = { warning: 'warning', error: 'error', assert: 'error' };

/** Passes on what a page warns of: by its console, by errors that nobody caught, and by requests that failed. */
export function hearConsole(page: Session, tell: (level: MessageLevel, text: string) => void): void {
  page.on<{ type: string; args: Value[] }>('Runtime.consoleAPICalled', ({ type, args }) => {
    const level = LEVELS[type];
    // Objects and errors come with a description, strings only with a value.
    if (level) tell(level, args.map(({ value, description }) => description ?? String(value)).join(' '));
  });
  page.on<{ exceptionDetails: { text: string; exception?: Value } }>(
    'Runtime.exceptionThrown',
    ({ exceptionDetails }) => {
      tell('error', exceptionDetails.exception?.description ?? exceptionDetails.text);
    },
  );
  page.on<{ entry: { level: string; text: string; url?: string } }>('Log.entryAdded', ({ entry }) => {
    const level = LEVELS[entry.level];
    if (level) tell(level, entry.url ? `${entry.text} (${entry.url})` : entry.text);
  });
  // Comes after the listeners because enabling also delivers the entries collected so far.
  page.post('Log.enable');
}
