import { isMachineryPath } from './paths.ts';

const APP_FOLDER = '.corvelane';
// oxlint-disable-next-line no-control-regex
const REFUSED = /^\/|^[a-z]:\/|[\\\u0000-\u001f]/i;

/** The one form of a path given from outside, or null when it does not name plain content of the workspace. */
export function canonicalResource(path: string): string | null {
  if (REFUSED.test(path)) return null;
  const canonical = (path.endsWith('/') ? path.slice(0, -1) : path).normalize('NFC');
  const segments = canonical.split('/');
  if (segments.some((segment) => segment === '' || segment === '.' || segment === '..')) return null;
  // Some volumes ignore letter case, so the protected places are protected in every case.
  const folded = canonical.toLowerCase();
  return isMachineryPath(folded) || folded.split('/', 1)[0] === APP_FOLDER ? null : canonical;
}
