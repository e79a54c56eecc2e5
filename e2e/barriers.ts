import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** What keeps people who listen, use the keyboard or need contrast from using a part of the window, one line for each place. */
export async function barriers(page: Page, within = 'body', rules: string[] = []): Promise<string[]> {
  await page.evaluate(axe);
  return page.evaluate(
    async ([selector, only]) => {
      const { axe } = globalThis as unknown as { axe: typeof import('axe-core') };
      const { violations } = await axe.run(selector, only.length ? { runOnly: only } : {});
      return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html} ${node.any[0]?.message}`));
    },
    [within, rules] as const,
  );
}
