// Before the window is built: that takes a minute, and without a browser nobody would see it.
import { findOrInstallBrowser } from '../src/main/start/find-or-install-browser.ts';

try {
  await findOrInstallBrowser();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
