import { randomBytes } from 'node:crypto';
import type { Answer, Ask } from '@corvelane/desktop';
import { SANDBOX_DOCUMENT_CSP, SANDBOX_DOCUMENT_LIMITS } from '@corvelane/protocol/model/pages/artifacts';

const { documentBytes, pending, ttlMs } = SANDBOX_DOCUMENT_LIMITS;

/** HTML that waits to be shown in a frame. Each document is handed out once, under an origin of its own. */
export class SandboxDocuments {
  /** By token, the oldest first. */
  readonly #waiting = new Map<string, { html: string; expiry: ReturnType<typeof setTimeout> }>();

  register(html: string): { ok: true; token: string } | { ok: false; code: string } {
    if (Buffer.byteLength(html) > documentBytes) return { ok: false, code: 'marshal-size' };
    for (const oldest of this.#waiting.keys()) {
      if (this.#waiting.size < pending) break;
      this.take(oldest);
    }
    const token = randomBytes(16).toString('hex');
    const expiry = setTimeout(() => this.take(token), ttlMs).unref();
    this.#waiting.set(token, { html, expiry });
    return { ok: true, token };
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
