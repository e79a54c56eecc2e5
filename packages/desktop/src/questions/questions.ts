import { askInFront, raiseQuestion } from './in-front.ts';
import { nativeChoice, nativePath } from './native-questions.ts';
import { drawnChoice, drawnPath } from './drawn-questions.ts';
import { runningBrowser } from '../browser/browser-process.ts';
import type { AppWindow } from '../window/window.ts';

interface FileKinds {
  label: string;
  /** Without the dot. */
  extensions: readonly string[];
}

export interface PathQuestion {
  want: 'file' | 'folder' | 'file-or-folder' | 'new-file';
  title: string;
  button?: string;
  /** The folder to begin in; for a new file its proposed path. */
  start?: string;
  kinds?: readonly FileKinds[];
  over?: AppWindow;
}

export interface ChoiceQuestion {
  title: string;
  text: string;
  detail?: string;
  buttons: readonly string[];
  /** Positions of the button for Enter, and of the answer when the box is closed or the signal ends it. */
  usual: number;
  escape: number;
  tone?: 'plain' | 'warning' | 'error';
  over?: AppWindow;
  signal?: AbortSignal;
}

/** Answers in place of a person; undefined leaves the question to the person. */
interface Answerer {
  path?(question: PathQuestion): string | null | undefined;
  choice?(question: ChoiceQuestion): number | undefined;
}

let answerer: Answerer = {};

/** For tests, which have nobody to ask. */
export function answerQuestions(by: Answerer): void {
  answerer = by;
}

/** The chosen path, or null when the person chose none. */
export async function askPath(question: PathQuestion): Promise<string | null> {
  const given = answerer.path?.(question);
  if (given !== undefined) return given;
  // Only a person wants to choose a path, and a second click means the box that is already on its way.
  if (raiseQuestion(question.over)) return null;
  return askInFront(question.over, undefined, async (life) => {
    const native = hasDesktop() ? await nativePath(question, life) : undefined;
    return native === undefined ? drawnPath(question, life) : native;
  });
}

/** The position of the pressed button. The box works and stays out of reach whatever the window's page does. */
export async function askChoice(question: ChoiceQuestion): Promise<number> {
  if (question.signal?.aborted) return question.escape;
  const given = answerer.choice?.(question);
  if (given !== undefined) return given;
  return askInFront(
    question.over,
    question.signal,
    async (life) => (hasDesktop() ? await nativeChoice(question, life) : undefined) ?? drawnChoice(question, life),
  );
}

const hasDesktop = (): boolean => !runningBrowser()?.headless;
