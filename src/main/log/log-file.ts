import { closeSync, existsSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { format, stripVTControlCharacters } from 'node:util';
import { withPlainAddresses } from './plain-addresses.ts';

const MOST_BYTES = 1024 * 1024;
const LEVELS = ['debug', 'log', 'info', 'warn', 'error'] as const;

export const logFilePath = (userData: string): string => join(userData, 'logs/main.log');

/** Keeps everything that this process says on its console. A full file makes room, and is kept until the next is full. */
export function keepLog(file: string, mostBytes = MOST_BYTES): void {
  const open = (): number => {
    mkdirSync(dirname(file), { recursive: true });
    return openSync(file, 'a');
  };
  let log = open();
  let bytes = fstatSync(log).size;

  const write = (line: string): void => {
    // The person may have cleared the logs away, to see only what comes next.
    const isThere = existsSync(file);
    if (!isThere || bytes >= mostBytes) {
      if (isThere) renameSync(file, file.replace(/(\.log)?$/, '.old$1'));
      const before = log;
      log = open();
      bytes = 0;
      // Only now: were there no other one, its number would be closed again, when it is somebody else's.
      closeSync(before);
    }
    bytes += writeSync(log, line);
  };
  for (const level of LEVELS) {
    const say = console[level].bind(console);
    console[level] = (...said: unknown[]) => {
      if (level !== 'debug') say(...said);
      try {
        const text = withPlainAddresses(stripVTControlCharacters(format(...said)));
        write(`[${new Date().toISOString()}] [${level}] ${text}\n`);
      } catch {
        // A full disk must not stop whoever had something to say, and there is nowhere left to say so.
      }
    };
  }
}

/** The last lines of the log, or nothing where there is none. */
export async function logTail(file: string, lines: number): Promise<string> {
  const text = await readFile(file, 'utf8').catch(() => '');
  return text.split('\n').slice(-lines).join('\n');
}
