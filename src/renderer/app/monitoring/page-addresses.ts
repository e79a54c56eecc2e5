import type { ActivatedRouteSnapshot } from '@angular/router';

/** Stands for an address of the window, which would name the open page. */
export interface PageAddress {
  url: string;
  host: string;
  pathname: string;
}

const hashOf = (address: string): string => (address.includes('#') ? address.slice(address.indexOf('#')) : '');

/** Remembers which screen each address showed, so that reports can name the screen alone. */
export function pageAddresses() {
  const patterns = new Map<string, string>();
  return {
    remember: (address: string, pattern: string): void => void patterns.set(hashOf(address), pattern),
    of: (address: string): PageAddress => {
      const pattern = patterns.get(hashOf(address)) ?? '';
      return { url: `corvelane://app/${pattern}`, host: 'app', pathname: `/${pattern}` };
    },
  };
}

export function routePatternOf(root: ActivatedRouteSnapshot): string {
  const chain: string[] = [];
  for (let route: ActivatedRouteSnapshot | null = root; route; route = route.firstChild) {
    chain.push(route.routeConfig?.path ?? '');
  }
  return chain.filter(Boolean).join('/');
}
