const EMAIL = /^[\w.+-]+@[\w-]+(?:\.[\w-]+)+$/;
const WEB = new Set(['http:', 'https:']);
const OPENED = new Set([...WEB, 'mailto:']);
/** The window's own names for what lies outside of the workspace's folder. */
const OWN = new Set(['team:', 'user:']);

/** The address that a text such as "www.example.com" stands for; null when it is none that can be opened. */
export function normalizeLinkUrl(text: string): string | null {
  if (/^www\./i.test(text)) return `https://${text}`;
  if (EMAIL.test(text)) return `mailto:${text}`;
  return OPENED.has(URL.parse(text)?.protocol ?? '') ? text : null;
}

export const isWebAddress = (url: string): boolean => WEB.has(URL.parse(url)?.protocol ?? '');

/**
 * Whether a link may be followed: to the web, by mail or to a file of the workspace. Others could run a script or open
 * anything on the disk. The browser's own reading decides, since it overlooks line breaks and tabs in "java script:".
 */
export function isFollowable(url: string): boolean {
  const protocol = URL.parse(url, 'https://workspace.invalid')?.protocol ?? '';
  return OPENED.has(protocol) || OWN.has(protocol);
}
