/*
 * Resolves the links of a page against the path it has at that moment, and opens what they lead
 * to. Links that resolve to nothing are passed over.
 */
import { isPagePath, splitWikiTarget } from '@corvelane/protocol';
import type { EngineService } from '../../../app/engine/engine-service.ts';

interface Around {
  readonly engine: Pick<
    EngineService,
    'resolveLink' | 'resolveRelativePage' | 'resolveRelativeFile' | 'readPageMarkdown'
  >;
  readonly path: () => string;
  /** Shows a page or file, and a page's heading once it is there. */
  readonly open: (path: string, heading?: string) => void;
  /** Opens an address outside of the application. */
  readonly openOutside: (url: string) => void;
}

const OUTSIDE = /^(?:https?|mailto):/i;

/** Where the links of a page lead. */
export function pageLinks({ engine, path, open, openOutside }: Around) {
  return {
    openWikiLink: (target: string): void => {
      const { page, fragment } = splitWikiTarget(target);
      // "#Plan" gives "Plan"; a fragment that starts with "#^" gives no heading, so only the page
      // opens.
      const heading = /^#(?!\^)(.*)/s.exec(fragment)?.[1]?.trim() || undefined;
      // Without a page, "#Plan" leads to the current one.
      const found = page.trim() ? engine.resolveLink(page, path()) : heading && path();
      if (found) open(found, heading);
    },

    openLink: (href: string): void => {
      if (OUTSIDE.test(href)) return openOutside(href);
      // A page is tried before a file.
      const found = engine.resolveRelativePage(path(), href) ?? engine.resolveRelativeFile(path(), href);
      if (found !== null) open(found);
    },

    embeddedPage: async (target: string): Promise<string | null> => {
      const found = engine.resolveLink(target, path());
      // A page is not embedded in itself, nor is a file that is no page.
      if (found === null || found === path() || !isPagePath(found)) return null;
      return engine.readPageMarkdown(found);
    },
  };
}
