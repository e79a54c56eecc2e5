// What "xdg-open" runs: has the address opened, and starts whatever program took the links it ends on.
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const [, , cloud = '', address = ''] = process.argv;

const response = await fetch(`${cloud}/control/visit`, {
  method: 'POST',
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify({ address }),
});
const { link } = (await response.json()) as { link?: string };
if (link) {
  const data = process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share');
  const entry = readFileSync(join(data, 'applications', `${link.split(':')[0]}-links.desktop`), 'utf8');
  const program = /^Exec=(.+) %u$/m.exec(entry)?.[1] ?? '';
  spawn(program, [link], { stdio: 'ignore', detached: true }).unref();
}
