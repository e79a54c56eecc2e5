import { DestroyRef, Directive, DOCUMENT, inject, input, output } from '@angular/core';
import { isTeamPath, toPublicPath } from '@corvelane/protocol';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from '../engine/engine-service.ts';
import { NavigationService } from '../navigation/navigation-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { isInternalLink } from './sanitize.ts';

/** Opens what the links of rendered prose lead to: pages, agents, skills and web pages. */
@Directive({
  selector: '[cvlProseLinks]',
  host: { '(click)': 'follow($event)', '(auxclick)': 'follow($event)' },
})
export class ProseLinks {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #navigation = inject(NavigationService);
  readonly #bridge = inject(BRIDGE);
  readonly #toast = inject(ToastService);
  readonly #window = inject(DOCUMENT).defaultView!;
  /** The link clicked last; an earlier one that is still being looked up is dropped. */
  #newest: symbol | undefined;

  /** Lets the host open some targets itself; true means that it did. */
  readonly cvlProseLinksOpens = input<(path: string) => boolean>();
  readonly pageOpened = output<string>();
  /** A heading of the same text was asked for. */
  readonly fragmentLink = output<string>();

  constructor() {
    inject(DestroyRef).onDestroy(() => (this.#newest = undefined));
  }

  protected follow(event: MouseEvent): void {
    const link = event.button <= 1 && event.target instanceof Element && event.target.closest('a');
    if (!link) return;
    const href = (link.getAttribute('href') ?? '').trim();
    const target = link.getAttribute('data-page') || (isInternalLink(href) ? pathOf(href) : '');
    if (target) void this.#open(target);
    else if (href.startsWith('#')) this.fragmentLink.emit(href);
    else if (/^https?:\/\//i.test(href)) this.#window.open(href, '_blank', 'noopener');
    else return;
    event.preventDefault();
  }

  async #open(target: string): Promise<void> {
    const mine = (this.#newest = Symbol(target));
    if (this.cvlProseLinksOpens()?.(target)) return this.pageOpened.emit(target);
    const path = isTeamPath(target) ? target : (this.#engine.resolveLink(target) ?? (await this.#teamPath(target)));
    if (this.#newest !== mine) return;
    if (path !== null && this.#navigation.classifyTarget(path)) {
      if ((await this.#ui.open(path)) && this.#newest === mine) this.pageOpened.emit(path);
      return;
    }
    // No screen shows it, but it may be a file all the same.
    if (path === null || !(await this.#bridge.revealInFinder(path))) {
      this.#toast.info(`Nothing named "${target}" in this workspace yet.`);
    }
  }

  /** A definition may be named by its place on disk, or without its scheme. */
  #teamPath(target: string): Promise<string | null> {
    const onDisk = toPublicPath(target);
    const candidates = onDisk !== undefined && isTeamPath(onDisk) ? [onDisk] : [];
    return this.#engine.existingTeamPath([...candidates, `team:${target}`]);
  }
}

function pathOf(href: string): string {
  const [path = ''] = href.split('#');
  try {
    return decodeURIComponent(path);
  } catch {
    // A stray percent sign is part of the name.
    return path;
  }
}
