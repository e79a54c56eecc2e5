import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** A bar between two regions belongs to neither, and the whiteboard's own controls are not ours. */
const PASSED_OVER = ['cvl-divider', '.excalidraw'];

/**
 * What keeps people from using the window who listen, use the keyboard or need contrast: one line for each place. The
 * whole window needs headings and regions too; a part of it does not.
 */
export async function barriers(page: Page, within?: string, rules?: string[]): Promise<string[]> {
  await page.evaluate(axe);
  return page.evaluate(
    async ([selector, only, exclude]) => {
      const { axe } = globalThis as unknown as { axe: typeof import('axe-core') };
      // A menu belongs to the button that opens it, as a dialog stands for itself.
      const regionMatcher = 'dialog, [role=dialog], [role=alertdialog], [role=menu], svg';
      axe.configure({ checks: [{ id: 'region', options: { regionMatcher } }] });
      const found = await axe.run({ ...(selector && { include: [selector] }), exclude }, only ? { runOnly: only } : {});
      return found.violations.flatMap(({ id, nodes }) =>
        nodes.map((node) => `${id}: ${node.html} ${[...node.any, ...node.all][0]?.message ?? ''}`),
      );
    },
    [within, rules, PASSED_OVER] as const,
  );
}
