import { indexWikiLinkTargets, resolveWikiLink, type WikiLinkTargets } from '@corvelane/protocol';

/** What links lead to among some documents. Each target is resolved once, however many links have it. */
export class LinkTargets {
  readonly #documents: WikiLinkTargets;
  readonly #resolved = new Map<string, string | undefined>();

  constructor(documentPaths: readonly string[]) {
    this.#documents = indexWikiLinkTargets(documentPaths);
  }

  resolve(target: string): string | undefined {
    if (!this.#resolved.has(target)) this.#resolved.set(target, resolveWikiLink(target, this.#documents));
    return this.#resolved.get(target);
  }
}
