import type { Page } from 'playwright-core';

/** Waits for a step that ends its page. The page may be gone before the browser has confirmed the step. */
export async function closesPage(page: Page, step: Promise<unknown>): Promise<void> {
  await step.catch(async (error: unknown) => {
    if (!page.isClosed()) await page.waitForEvent('close', { timeout: 5000 }).catch(() => Promise.reject(error));
  });
}
