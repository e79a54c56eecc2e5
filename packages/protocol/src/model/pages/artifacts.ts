// An HTML artifact is one HTML file that runs in a sandboxed frame and reaches the workspace over a bridge.
import { metaContentOf } from '../network/domains.ts';

export const BRIDGE_LIMITS = {
  callsPerMinute: 120,
  /** A board that reads a whole folder reads so many pages at once, and so many in each later minute. */
  firstReads: 100,
  laterReads: 20,
  searchHits: 50,
  listPages: 500,
  frontmatterPages: 500,
  watchPrefixes: 20,
  watchers: 16,
  pageChars: 200_000,
  stateBytes: 262_144,
  /** State writes within this time become one write to disk. */
  stateDebounceMs: 250,
} as const;

/** What the bridge answers to a call that it refuses. The sentences about a host begin with its name. */
export const BRIDGE_REFUSALS = {
  tooManyCalls: 'Too many bridge calls. Slow down.',
  stateTooLarge: `State is limited to ${BRIDGE_LIMITS.stateBytes} bytes.`,
  machineryWrite: 'A board can change pages, not agents, skills or connectors.',
  hiddenWrite: 'A board cannot change hidden files.',
  pageTooLarge: 'This page is too large for a board to read.',
  hostNotDeclared: (host: string) =>
    `${host} is not a host this artifact declares. Name it in <meta name="cvl-domains">.`,
  hostNotApproved: (host: string) => `${host} is not a host this workspace allows. Approve it in Settings, under AI.`,
  localAddressNotAllowed: (host: string) =>
    `${host} is on this computer or its local network. Name it in <meta name="cvl-local-addresses"> and approve it for this file.`,
} as const;

/** The workspace folders that an artifact asks to read and change. */
export const declaredScopes = (html: string): string[] =>
  (metaContentOf(html, 'cvl-scopes') ?? '')
    .split(',')
    .map((scope) => scope.trim().replace(/\/+$/, ''))
    .filter(Boolean);

const CALL_WINDOW_MS = 60_000;

interface BridgeCallPacer {
  /** Whether one more call may go through. */
  take(): boolean;
}

export function bridgeCallPacer(clock: { now?: () => number; openedAt?: number } = {}): BridgeCallPacer {
  const { now = Date.now } = clock;
  let windowStart = clock.openedAt ?? now();
  let calls = 0;
  return {
    take() {
      const time = now();
      if (time - windowStart > CALL_WINDOW_MS) {
        windowStart = time;
        calls = 0;
      }
      return ++calls <= BRIDGE_LIMITS.callsPerMinute;
    },
  };
}

/** Sandbox documents are served once each: artifacts, previews of proposed artifacts and plugin views. */
export const SANDBOX_DOCUMENT_SCHEME = 'cvl-sandbox';
export const sandboxDocumentUrl = (token: string): string => `${SANDBOX_DOCUMENT_SCHEME}://${token}`;

/** The only places from which a sandbox document may load scripts, stylesheets and fonts. */
export const SANDBOX_LIBRARY_HOSTS = [
  'https://cdn.jsdelivr.net',
  'https://unpkg.com',
  'https://cdnjs.cloudflare.com',
] as const;

const libraries = SANDBOX_LIBRARY_HOSTS.join(' ');
/** Leaves a sandbox document no way out but the bridge. */
export const SANDBOX_DOCUMENT_CSP = [
  `default-src 'none'`,
  `script-src 'unsafe-inline' ${libraries}`,
  `style-src 'unsafe-inline' ${libraries}`,
  'img-src data: blob:',
  `font-src data: ${libraries}`,
  'media-src data: blob:',
  `form-action 'none'`,
].join('; ');

export const SANDBOX_DOCUMENT_LIMITS = {
  documentBytes: 4 * 1024 * 1024,
  /** Documents that wait to be fetched; one more drops the oldest. */
  pending: 32,
  ttlMs: 60_000,
} as const;
