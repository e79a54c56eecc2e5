import { randomBytes } from 'node:crypto';
import type { Answer, Ask } from '@corvelane/desktop';
import { SANDBOX_DOCUMENT_CSP, SANDBOX_DOCUMENT_LIMITS } from '@corvelane/protocol/model/pages/artifacts';

const { documentBytes, pending, ttlMs } = SANDBOX_DOCUMENT_LIMITS;

const LINKS_KNOWN = 5000;

/** HTML that waits to be shown in a frame. Each document is handed out once, under an origin of its own. */
export class SandboxDocuments {
  /** By token, the oldest first. */
  readonly #waiting = new Map<string, { html: string; expiry: ReturnType<typeof setTimeout> }>();

  readonly #links = new Set<string>();

  register(html: string): { ok: true; token: string } | { ok: false; code: string } {
    if (Buffer.byteLength(html) > documentBytes) return { ok: false, code: 'marshal-size' };
    for (const oldest of this.#waiting.keys()) {
      if (this.#waiting.size < pending) break;
      this.take(oldest);
    }
    this.#noteLinks(html);
    const token = randomBytes(16).toString('hex');
    const expiry = setTimeout(() => this.take(token), ttlMs).unref();
    this.#waiting.set(token, { html, expiry });
    return { ok: true, token };
  }

  /**
   * The address as a document may open it: what a script has added to it could be anything that the document has read, so
   * only a link that stands in a document's own text keeps its query.
   */
  withoutCargo(address: string): string | null {
    const url = URL.parse(address);
    if (!url || !/^(?:https?|mailto):$/.test(url.protocol)) return null;
    if (!this.#links.has(url.href)) [url.search, url.hash, url.username, url.password] = ['', '', '', ''];
    return url.href;
  }

  #noteLinks(html: string): void {
    for (const [address] of html.matchAll(/https?:\/\/[^\s"'`<>]+/g)) {
      const href = URL.parse(address.replaceAll('&amp;', '&'))?.href;
      if (href) this.#links.add(href);
    }
    for (const oldest of this.#links) {
      if (this.#links.size <= LINKS_KNOWN) break;
      this.#links.delete(oldest);
    }
  }

  /** The document, which is gone afterwards. */
  take(token: string): string | null {
    const document = this.#waiting.get(token);
    if (!document) return null;
    clearTimeout(document.expiry);
    this.#waiting.delete(token);
    return document.html;
  }

  answer({ method, host, path }: Pick<Ask, 'method' | 'host' | 'path'>): Answer {
    if (method !== 'GET') return { status: 405, body: 'method not allowed' };
    if (path !== '' && path !== '/') return { status: 404, body: 'not found' };
    const html = this.take(host);
    if (html === null) return { status: 410, body: 'gone' };
    const headers = { 'content-type': 'text/html; charset=utf-8', 'content-security-policy': SANDBOX_DOCUMENT_CSP };
    return { status: 200, headers, body: html };
  }
}
