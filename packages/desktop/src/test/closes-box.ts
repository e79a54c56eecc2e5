import type { Page } from 'playwright-core';

/** Waits for the click or key that answers a box. The box may be gone before the browser has confirmed it. */
export async function closesBox(box: Page, answering: Promise<void>): Promise<void> {
  await answering.catch(async (error: unknown) => {
    if (!box.isClosed()) await box.waitForEvent('close', { timeout: 5000 }).catch(() => Promise.reject(error));
  });
}
