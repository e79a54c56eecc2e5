import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** The browser must not connect anywhere on a page's hint, and its own bars, vaults and forms have no place here. */
const PREFERENCES = {
  net: { network_prediction_options: 2 },
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};
const STILL_ENDING_MS = 10_000;
/** A socket's path may have about 100 characters, of which the browser takes 45 below its temporary folder. */
const LONGEST_TEMP = 55;

export interface Profile {
  folder: string;
  /** Where the browser may leave temporary files, which the next start clears away. */
  temp: string | undefined;
}

export async function prepareProfile(folder: string): Promise<Profile> {
  await lastBrowserEnded(folder);
  writePreferences(join(folder, 'Default', 'Preferences'));
  const temp = join(folder, 'tmp');
  rmSync(temp, { recursive: true, force: true });
  mkdirSync(temp, { recursive: true });
  return { folder, temp: temp.length <= LONGEST_TEMP && process.platform !== 'win32' ? temp : undefined };
}

/**
 * A second browser on one profile would only pass its window on to the first. After a restart of the application that
 * one may still be ending; and a lock from a computer of another name, which nobody can look at, would block for ever.
 */
async function lastBrowserEnded(folder: string): Promise<void> {
  const lock = join(folder, 'SingletonLock');
  for (const end = Date.now() + STILL_ENDING_MS; Date.now() < end; await sleep(20)) {
    const owner = lockOwner(lock);
    if (!owner) return;
    if (owner.host !== hostname()) return rmSync(lock, { force: true });
    if (!isRunning(owner.pid)) return;
  }
}

/** The lock is a symbolic link to "host-pid"; without one, or where locks are made otherwise, there is no owner. */
function lockOwner(lock: string): { host: string; pid: number } | undefined {
  try {
    const [, host = '', pid] = /^(.*)-(\d+)$/.exec(readlinkSync(lock)) ?? [];
    return { host, pid: Number(pid) };
  } catch {
    return undefined;
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

function writePreferences(file: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(merged(readJson(file), PREFERENCES)));
}

/** What the browser wrote itself; a file it left half written counts as none, as it does for the browser. */
function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
}

function merged(into: unknown, from: unknown): unknown {
  if (!isRecord(from)) return from;
  const result = isRecord(into) ? { ...into } : {};
  for (const [key, value] of Object.entries(from)) result[key] = merged(result[key], value);
  return result;
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
