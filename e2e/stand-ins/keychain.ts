// A real keychain on a message bus of its own, as somebody's desktop has one.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

const PATIENCE_MS = 10_000;
const ASK = ['--session', '--print-reply', '--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.NameHasOwner'];

export interface Keychain {
  /** With these an application finds it. */
  readonly env: NodeJS.ProcessEnv;
  close(): void;
}

/** Whether the programs for it are installed. */
export const hasKeychain = ['dbus-daemon', 'dbus-send', 'gnome-keyring-daemon'].every(
  (program) => !spawnSync(program, ['--version']).error,
);

export async function startKeychain(): Promise<Keychain> {
  const folder = mkdtempSync(join(tmpdir(), 'keychain-'));
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The bus prints its address once it is up. The keyring and the applications need it, so nothing
  // else starts before.
  const [address] = (await once(bus.stdout, 'data')) as [Buffer];
  const env = { DBUS_SESSION_BUS_ADDRESS: address.toString().trim() };
  // The folders set last replace the person's own, so this keyring keeps its files in the
  // temporary folder.
  const keyring = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    env: { ...process.env, ...env, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder },
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  // --unlock reads the password from standard input up to its end, so the stream has to be closed
  // too.
  keyring.stdin.end('password');
  // Asks the bus whether anybody owns the secrets name yet; a running keyring process alone does
  // not mean that it does.
  const answers = (): boolean =>
    spawnSync('dbus-send', [...ASK, 'string:org.freedesktop.secrets'], {
      env: { ...process.env, ...env },
    }).stdout.includes('true');
  // Ends both programs before their folder is removed.
  const close = (): void => {
    keyring.kill();
    bus.kill();
    rmSync(folder, { recursive: true, force: true });
  };
  // Asks again 20 ms after each refusal, for up to ten seconds; continue still runs the pause.
  for (const end = Date.now() + PATIENCE_MS; !answers(); await pause(20)) {
    if (Date.now() < end) continue;
    // The caller gets no Keychain to close when this throws, so the programs and the folder must
    // go first.
    close();
    throw new Error('The keychain does not answer.');
  }
  return { env, close };
}
