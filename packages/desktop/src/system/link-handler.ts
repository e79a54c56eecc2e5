import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * Writes what a Linux desktop needs to know about a handler of links, and gives the name under which it knows it.
 * Openers disagree on how to quote a command there, so it names a small script that holds the real one.
 */
export function registerLinks(scheme: string, command: readonly string[]): string {
  const data = process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share');
  const script = join(data, 'corvelane', `open-${scheme}`);
  const name = `${scheme}-links.desktop`;
  mkdirSync(join(data, 'corvelane'), { recursive: true });
  mkdirSync(join(data, 'applications'), { recursive: true });
  writeFileSync(script, `#!/bin/sh\nexec ${command.map(quoted).join(' ')} "$@"\n`);
  chmodSync(script, 0o755);
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Corvelane',
    `Exec=${script} %u`,
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
  ];
  writeFileSync(join(data, 'applications', name), `${entry.join('\n')}\n`);
  return name;
}

const quoted = (part: string): string => `'${part.replaceAll("'", `'\\''`)}'`;
