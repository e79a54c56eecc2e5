import { chromium, type Page } from 'playwright-core';
import { accessOf, type OriginAccess } from '../origin-access.ts';
import type { Origin } from '../origin.ts';
import { pageScript } from '../page-script.ts';

export interface RealPage {
  page: Page;
  origin: OriginAccess;
  /** As a window would: the page opens the port and keeps it as a global. */
  sendPort(channel: string, value: unknown, address: string): void;
  close(): Promise<void>;
}

/** A page of the interface in a real browser, let in as a window would be. */
export async function openRealPage(origin: Origin): Promise<RealPage> {
  const access = accessOf(origin);
  const openPort = pageScript(new URL('../../page/port.ts', import.meta.url), 'openPort');
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium' });
  const context = await browser.newContext();
  await context.addCookies([
    { name: access.cookie.name, value: access.cookie.value, url: access.uiOrigin, httpOnly: true, sameSite: 'Strict' },
  ]);
  await context.addInitScript({ content: `globalThis.openPort = ${openPort};${access.schemeScript}` });
  const page = await context.newPage();
  await redirectSchemes(page, access);
  await page.goto(access.pageAddress('index.html'));
  return {
    page,
    origin: access,
    sendPort(channel, _, address) {
      const opened = page.evaluate(`void (globalThis.${channel} = openPort('${address}'))`);
      opened.catch(() => {}); // a page that closes meanwhile needs no port
    },
    close: () => browser.close(),
  };
}

async function redirectSchemes(page: Page, access: OriginAccess): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Fetch.enable', { patterns: [{ urlPattern: 'cvl-*' }] });
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    const location = { name: 'Location', value: access.toWire(request.url) };
    void session.send('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders: [location] });
  });
}
