// The window stays on its page. Where else a page wants to go, the shell hears, as the address was written.

type Tell = (address: string) => void;

export function stayOnPage(leave: Tell): void {
  navigation.addEventListener('navigate', (event) => {
    const { destination, navigationType, downloadRequest, cancelable } = event;
    const stays = destination.sameDocument || navigationType === 'reload' || destination.url === location.href;
    // A download leaves the page where it is, and preventDefault has no effect on a navigation
    // that is not cancelable, so both pass.
    if (stays || downloadRequest !== null || !cancelable) return;
    event.preventDefault();
    leave(destination.url);
  });
  window.open = (address = '') => {
    const url = URL.parse(String(address), document.baseURI);
    if (url) leave(url.href);
    return null;
  };
  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
      // Plain clicks in the same window are left to the navigate listener above. A click that the
      // page has already prevented is its own business.
      if (event.defaultPrevented || !link?.href || !opensWindow(event, link)) return;
      event.preventDefault();
      leave(link.href);
    });
  }
}

function opensWindow(event: MouseEvent, link: HTMLAnchorElement): boolean {
  if (event.button === 2) return false;
  // The window's page is at the top, so these targets all mean the page itself; another name would
  // open a window.
  const named = !['', '_self', '_top', '_parent'].includes(link.target);
  return named || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
}
