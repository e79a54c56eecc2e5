// The person's browser: it opens what the application hands to the system, and brings the answer back.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setTimeout as pause } from 'node:timers/promises';

export interface Browser {
  /** Holds the programs by which a Linux desktop opens addresses; for the PATH of whoever is to use this browser. */
  readonly folder: string;
  /** The same for the whole application, which takes its PATH from the login shell of its home. */
  readonly env: { readonly HOME: string; readonly PATH: string };
  /** Every address that was opened. */
  readonly visited: readonly string[];
  /** What the person does on the page. One who waits goes on as soon as this changes. */
  person: 'agrees' | 'refuses' | 'waits' | 'closes';
  /** The e-mail address of the account that they sign in to. */
  account: string;
  /** Opens an address; gives the link back to the application where it ends on one. */
  visit(address: string): Promise<{ link?: string }>;
  close(): void;
}

const MOST_REDIRECTS = 10;

/** The control address is the stand-in cloud's own. */
export function openBrowser(control: string, account: string): Browser {
  const visited: string[] = [];
  const folder = mkdtempSync(join(tmpdir(), 'browser-'));
  const program = fileURLToPath(new URL('open-address.ts', import.meta.url));
  const command = [process.execPath, program, control].map((part) => `'${part.replaceAll("'", `'\\''`)}'`).join(' ');
  // Like the real ones they return at once, whatever the person does then.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\n${command} "$@" >/dev/null 2>&1 &\n`, { mode: 0o755 });
  writeFileSync(join(folder, 'xdg-mime'), '#!/bin/sh\n', { mode: 0o755 });
  for (const profile of ['.profile', '.zprofile']) {
    writeFileSync(join(folder, profile), `export PATH='${folder}':"$PATH"\n`);
  }

  const browser: Browser = {
    folder,
    env: { HOME: folder, PATH: `${folder}:${process.env['PATH']}` },
    visited,
    person: 'agrees',
    account,
    async visit(address) {
      visited.push(address);
      while (browser.person === 'waits') await pause(20);
      return browser.person === 'closes' ? {} : follow(decided(new URL(address), browser));
    },
    close() {
      browser.person = 'closes';
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return browser;
}

/** Where the person's click leads. */
function decided(page: URL, { person, account }: Browser): URL {
  const redirect = page.searchParams.get('redirect_uri');
  if (page.pathname === '/sign-in' && page.searchParams.has('challenge')) {
    if (person === 'agrees') page.searchParams.set('as', account);
    else page.searchParams.set('refuse', '');
  } else if (person === 'refuses' && redirect) {
    const back = new URL(redirect);
    back.searchParams.set('error', 'access_denied');
    back.searchParams.set('state', page.searchParams.get('state') ?? '');
    return back;
  }
  return page;
}

async function follow(start: URL): Promise<{ link?: string }> {
  let address = start;
  for (let redirects = 0; redirects < MOST_REDIRECTS; redirects++) {
    if (!/^https?:$/.test(address.protocol)) return { link: address.href };
    const response = await fetch(address, { redirect: 'manual' });
    await response.body?.cancel();
    const next = response.headers.get('location');
    if (next === null) return {};
    address = new URL(next, address);
  }
  throw new Error(`${start.href} leads in a circle`);
}
