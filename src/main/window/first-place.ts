import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppPointer } from '../files/app-pointer.ts';
import { PALE_BACKGROUND } from './startup-background.ts';

export const USUAL_SIZE = { width: 1280, height: 840 };

type FirstPlace = Partial<Record<'x' | 'y' | 'width' | 'height', number>> & { background: string };

/** Lets the browser begin with the window where it was and in its colour. A guess: the window is put right later. */
export function firstPlace(userData: string): FirstPlace {
  let pointer: AppPointer | null = null;
  try {
    pointer = JSON.parse(readFileSync(join(userData, 'app.json'), 'utf8')) as AppPointer | null;
  } catch {
    // The first start has none, and a broken one is dealt with when it is read in earnest.
  }
  return { ...USUAL_SIZE, ...pointer?.window, background: pointer?.startupBackground ?? PALE_BACKGROUND };
}
