import { documentBasename, type FailedPage, isMachineryPath, splitWikiTarget } from '@corvelane/protocol';
import { listed } from '../../../ui/format/counted.ts';
import type { Toasts } from '../toasts.ts';

export type PathNotices = ReturnType<typeof pathNotices>;

const NAMED = 3;

/** What the person must know when links could not follow a change of paths. */
export function pathNotices(toast: Toasts) {
  const warnIfLinksCannotReach = (path: string): void => {
    const name = documentBasename(path);
    if (isMachineryPath(path) || !splitWikiTarget(name).fragment) return;
    toast.info(`Links to "${name}" will not work because the name contains # or ^.`);
  };
  return {
    warnIfLinksCannotReach,
    warnIfRenamedOutOfReach: (from: string, to: string): void => {
      if (documentBasename(from) !== documentBasename(to)) warnIfLinksCannotReach(to);
    },
    reportLinksLeftBehind: (failedPages: readonly FailedPage[] = []): void => {
      const names = failedPages.map(({ path }) => documentBasename(path));
      if (names.length === 0) return;
      if (names.length === 1) return toast.error(`Links in "${names[0]}" still point to the old name.`);
      const rest = names.length - NAMED;
      const told = rest > 0 ? [...names.slice(0, NAMED), `${rest} more`] : names;
      toast.error(`Links in ${names.length} pages still point to the old name: ${listed(told)}.`);
    },
  };
}
