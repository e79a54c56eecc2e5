/*
 * Changes agent pages directly on disk: two existing pages get extra front matter with a routine,
 * and a third page is written whole, with `active: false`. The two existing pages must be there
 * before the call.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ChatApp } from './chat-app.ts';

/** Gives the sample agents routines, and one of them a rest. */
export function giveSampleTeam({ workspace }: Pick<ChatApp, 'workspace'>): void {
  const pageOf = (name: string): string => join(workspace, `Team/Agents/${name}.md`);
  const add = (name: string, settings: string): void => {
    const page = readFileSync(pageOf(name), 'utf8');
    // Only the first fence is replaced, so the settings land at the top of the front matter.
    // Running this twice would write the same keys twice.
    writeFileSync(pageOf(name), page.replace('---\n', `---\n${settings}\n`));
  };
  add('Scout', 'routine:\n  schedule: 0 8 * * 1');
  add('Quill', 'trusted: true\nroutine:\n  on:\n    - event: page.created\n      in: Launch');
  mkdirSync(dirname(pageOf('Margin')), { recursive: true });
  writeFileSync(
    pageOf('Margin'),
    '---\nid: agt_margin\nrole: Reads drafts and asks what was meant\nicon: book-open\ncolor: "#0d9488"\nactive: false\nroutine:\n  schedule: 0 18 * * *\n---\nAsk.\n',
  );
}
