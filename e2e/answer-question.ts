import { closesPage } from '@corvelane/desktop/test/closes-page';
import type { Page } from 'playwright-core';

/** Presses a button of the next question that the shell asks in a window of its own; answers what was asked. */
export async function answerQuestion(page: Page, button: string): Promise<string> {
  const question = await page.context().waitForEvent('page');
  const asked = await question.locator('p').innerText();
  await closesPage(question, question.getByRole('button', { name: button, exact: true }).click());
  return asked;
}
