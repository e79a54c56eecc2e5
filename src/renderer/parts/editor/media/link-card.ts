import { type EditorView, WidgetType } from '@codemirror/view';
import { element } from './element.ts';
import { isOwnEvent } from './widget-events.ts';
import type { EditorContext, LinkMetadata } from '../options.ts';
import { isWebAddress } from '../links/addresses.ts';
import { leadTo, type OpenLink } from '../links/follow-events.ts';

/** What is known of web pages, for as long as the window is open; null for those that say nothing of themselves. */
const linkMetaCache = new Map<string, LinkMetadata | null>();

/** As the stylesheet has it: a card keeps its height, whatever there is to say. */
const HEIGHT = 96;

/** A web page shown by its title, description and picture. */
export class LinkCardWidget extends WidgetType {
  readonly #url: string;
  readonly #resolve: EditorContext['resolveLinkMeta'];
  readonly #open: OpenLink;

  constructor(url: string, resolve: EditorContext['resolveLinkMeta'], open: OpenLink) {
    super();
    this.#url = url;
    this.#resolve = resolve;
    this.#open = open;
  }

  override eq(other: LinkCardWidget): boolean {
    return other.#url === this.#url;
  }

  override get estimatedHeight(): number {
    return HEIGHT;
  }

  override toDOM(view: EditorView): HTMLElement {
    const card = element('a', 'cvl-link-card');
    leadTo(view, card, this.#url, this.#open, 1);
    this.#fill(card, null);
    const known = linkMetaCache.get(this.#url);
    if (known !== undefined) this.#fill(card, known);
    else void this.#ask(card);
    return card;
  }

  override ignoreEvent(event: Event): boolean {
    return isOwnEvent(event);
  }

  async #ask(card: HTMLElement): Promise<void> {
    if (!this.#resolve || !isWebAddress(this.#url)) return;
    try {
      const meta = await this.#resolve(this.#url);
      linkMetaCache.set(this.#url, meta);
      this.#fill(card, meta);
    } catch (error) {
      // The card says where it leads all the same, and the next one asks again.
      console.warn(`Nothing could be learned about ${this.#url}`, error);
    }
  }

  #fill(card: HTMLElement, meta: LinkMetadata | null): void {
    const domain = URL.parse(this.#url)?.hostname.replace(/^www\./, '') || this.#url;
    const site = meta?.siteName;
    const body = element(
      'span',
      'cvl-link-card-body',
      element('span', 'cvl-link-card-title', meta?.title ?? this.#url),
      element('span', 'cvl-link-card-desc', meta?.description ?? ''),
      element('span', 'cvl-link-card-domain', site ? `${site} · ${domain}` : domain),
    );
    card.replaceChildren(body);
    if (meta?.image) card.append(thumbnail(meta.image));
  }
}

function thumbnail(address: string): HTMLElement {
  const picture = element('img', 'cvl-link-card-thumb');
  picture.loading = 'lazy';
  picture.alt = '';
  picture.addEventListener('error', () => picture.remove());
  picture.src = address;
  return picture;
}
