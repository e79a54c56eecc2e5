import { isRefusal, pageBasename, UNREADABLE_FILE, WORKSPACE_MISSING } from '@corvelane/protocol';
import type { LiveDocument } from '../../../app/engine/live-document.ts';
import { errorSentence } from '../../../app/failure-sentences.ts';

/** What the person can do about a page whose text is in no file. */
type Remedy = 'keepMine' | 'loadFromDisk' | 'openAgain';

interface PageTrouble {
  readonly sentence: string;
  readonly remedies: readonly { readonly label: string; readonly does: Remedy }[];
}

type Page = Pick<LiveDocument, 'path' | 'conflict' | 'place' | 'wentMeanwhile' | 'problem' | 'content'>;

const TRY_AGAIN = { label: 'Try again', does: 'keepMine' } as const;
const KEEP_MINE = { label: 'Keep mine (recreates the file)', does: 'keepMine' } as const;
const HERE_UNSAVED = 'Your text is here, unsaved.';
const UNTIL_SAVED = 'Your text is kept on this device until it can be saved.';
const WENT_MEANWHILE: PageTrouble = {
  sentence: `This page was deleted from disk while the workspace engine was down. ${HERE_UNSAVED}`,
  remedies: [KEEP_MINE],
};

/**
 * Why a page's text is not in its file, and what helps; null when it is, or when the window says it for all pages. A text
 * that is nowhere could not be kept on this device either.
 */
export function pageTrouble(page: Page, engineIsAway: boolean, isNowhere: boolean): PageTrouble | null {
  const conflict = page.conflict();
  if (conflict?.onDisk === null) return WENT_MEANWHILE;
  if (conflict) {
    return {
      sentence: `This page also changed on disk while the workspace engine was down. ${HERE_UNSAVED}`,
      remedies: [
        { label: 'Keep mine (replaces the file on disk)', does: 'keepMine' },
        { label: 'Load from disk (discards your unsaved text)', does: 'loadFromDisk' },
      ],
    };
  }
  // That the engine is away is said for all pages.
  return placeTrouble(page, isNowhere ? HERE_UNSAVED : UNTIL_SAVED) ?? (engineIsAway ? null : problemTrouble(page));
}

function placeTrouble(page: Page, whereTextIs: string): PageTrouble | null {
  switch (page.place()) {
    case 'here':
      return null;
    case 'gone':
      if (page.wentMeanwhile()) return WENT_MEANWHILE;
      return { sentence: `This page was deleted or moved away. ${HERE_UNSAVED}`, remedies: [KEEP_MINE] };
    case 'full':
      return { sentence: `The disk is full. ${whereTextIs}`, remedies: [TRY_AGAIN] };
    case 'read-only':
      return { sentence: `This folder is read-only. ${whereTextIs}`, remedies: [TRY_AGAIN] };
    case 'unwritable':
      return { sentence: `This page cannot be saved. ${whereTextIs}`, remedies: [TRY_AGAIN] };
    case 'unreadable':
      return { sentence: unreadable(page), remedies: [TRY_AGAIN] };
  }
}

function problemTrouble(page: Page): PageTrouble | null {
  const problem = page.problem();
  if (!problem || isRefusal(problem, WORKSPACE_MISSING)) return null;
  const hasText = page.content() !== null;
  const sentence = hasText && isRefusal(problem, UNREADABLE_FILE) ? unreadable(page) : errorSentence(problem);
  return { sentence, remedies: [{ label: 'Try again', does: 'openAgain' }] };
}

const unreadable = ({ path }: Page): string =>
  `“${pageBasename(path)}” cannot be read. Your text is kept on this device until it can be.`;
