import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';

// The application for people who listen to it, have no mouse, or let the system choose the colours.

const PLAN = `# Summer fair
Two tables, *one* lamp.
## Before
- Letters
  - To reviewers
- [ ] Call **Ada** about the [[Press kit]]
- [x] Print the cards

> Bring water.
`;

let app: ChatApp;
let page: Page;

beforeAll(async () => {
  app = await openChatApp({
    replies: [
      {
        to: 'Book a table',
        calls: [
          { id: 'edit', name: 'edit_file', input: { path: 'Fair.md', old_text: 'Two tables', new_text: 'One table' } },
          { id: 'ask', name: 'ask_user', input: { question: 'Inside or outside?', options: ['Inside', 'Outside'] } },
        ],
      },
      { to: 'Inside', text: 'The table is booked.' },
    ],
  });
  page = app.page;
  writeFileSync(join(app.workspace, 'Data/Fair.md'), PLAN);
  await page.getByRole('treeitem', { name: 'Fair', exact: true }).waitFor();
});
afterAll(() => app?.close());

const focused = (): Promise<string | null> =>
  page.evaluate(() => {
    const element = document.activeElement!;
    return element.ariaLabel || element.textContent?.trim().replace(/\s+/g, ' ') || element.tagName;
  });
const heard = (): Promise<string> => page.locator('.cdk-live-announcer-element').innerText();
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
/** As somebody does who knows where it is: on from where the focus is. */
async function tabTo(name: string, key = 'Tab'): Promise<void> {
  for (let tries = 0; (await focused()) !== name; tries++) {
    if (tries > 40) throw new Error(`No ${name} among the next 40 places.`);
    await keys(key);
  }
}

/** What the browser tells a screen reader of the page's text. */
async function told(): Promise<string[]> {
  const session = await page.context().newCDPSession(page);
  const { nodes } = await session.send('Accessibility.getFullAXTree');
  await session.detach();
  const parts = ['heading', 'list', 'listitem', 'checkbox', 'blockquote'];
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const read = (id: string): string[] => {
    const { ignored, role, name, properties = [], childIds = [] } = byId.get(id)!;
    const state = properties.find((property) => property.name === 'level' || property.name === 'checked')?.value.value;
    const words = [role?.value, state, name?.value.trim()].filter((word) => word !== undefined && word !== '');
    return [...(!ignored && parts.includes(role?.value) ? [words.join(' ')] : []), ...childIds.flatMap(read)];
  };
  return read(nodes[0]!.nodeId);
}

test('a page is found and read without a mouse', async () => {
  // Each comes in place of the other.
  await keys('Control+Shift+F', 'Control+k', 'Control+Shift+F');
  await page.keyboard.type('summer fair');
  await page.getByRole('option', { name: 'Fair' }).first().waitFor();
  await keys('Enter');
  await expect.poll(focused).toBe('Text');
  await keys('Control+End');
  await expect
    .poll(told)
    .toEqual([
      'heading 1 Summer fair',
      'heading 2 Before',
      'list',
      'listitem 1',
      'listitem 2',
      'listitem 1',
      'checkbox false Call Ada about the Press kit',
      'listitem 1',
      'checkbox true Print the cards',
      'blockquote',
    ]);
});

test('what an agent says, asks and proposes is heard, and answered from one to the next', async () => {
  // The first ends the search for the found words; after the second, Tab leads out of the text.
  await keys('Escape', 'Escape');
  await tabTo('Toggle right panel', 'Shift+Tab');
  await keys('Enter');
  await expect.poll(focused).toBe('Message');
  await page.keyboard.type('Book a table');
  await keys('Enter');
  await expect.poll(heard).toBe('Scout proposes a change: Fair, and asks: Inside or outside?');
  await tabTo('Apply', 'Shift+Tab');
  await keys('Enter');
  await expect.poll(focused).toBe('Question');
  await keys('Tab', 'Enter');
  await expect.poll(heard).toBe('Scout says: The table is booked.');
  await expect.poll(focused).toBe('Message');
});

test('nothing keeps anybody out, in the colours of the system either', async () => {
  const canvas = `page/${encodeURIComponent('Launch/Stand layout.excalidraw')}`;
  for (const screen of ['', 'inbox', 'tasks', 'team', 'settings', 'page/Budget.csv', canvas, 'page/Fair.md']) {
    await page.evaluate((hash) => (location.hash = hash), `#/${screen}`);
    await page.locator('.cvl-screen > router-outlet + *').waitFor();
    await expect.poll(() => barriers(page)).toEqual([]);
  }
  await page.emulateMedia({ forcedColors: 'active' });
  const chosen = page.getByRole('treeitem', { name: 'Fair', exact: true });
  const ground = (): Promise<string> => chosen.evaluate((row) => getComputedStyle(row).backgroundColor);
  const system = await page.evaluate(() => {
    const probe = document.body.appendChild(document.createElement('i'));
    probe.style.cssText = 'forced-color-adjust: none; background: Highlight';
    const colour = getComputedStyle(probe).backgroundColor;
    probe.remove();
    return colour;
  });
  await expect.poll(ground).toBe(system);
});
