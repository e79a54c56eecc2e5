import type { TranscriptEntry } from './transcript-model.ts';

const LINE_PX = 20;
const LETTERS_IN_LINE = 60;
/** Around a message, and below it. */
const FRAME_PX = 60;

/** About how high an entry stands. Steps that follow each other mostly fold into one line. */
export function heightOf({ parts }: Pick<TranscriptEntry, 'parts'>): number {
  let lines = 0;
  parts.forEach((part, place) => {
    if (part.kind === 'text') lines += Math.ceil(part.text.length / LETTERS_IN_LINE);
    else if (part.kind === 'file' || !isStep(parts[place - 1])) lines++;
  });
  return FRAME_PX + lines * LINE_PX;
}

const isStep = (part: TranscriptEntry['parts'][number] | undefined): boolean =>
  part?.kind === 'tool' || part?.kind === 'reasoning';

/** How many of the last entries before `end` fill a height; at least one, if there is any. */
export function rowsToFill(entries: readonly Pick<TranscriptEntry, 'parts'>[], end: number, height: number): number {
  let [rows, filled] = [0, 0];
  // A window that is out of sight may have no height.
  while (rows < end && (rows === 0 || filled < height)) filled += heightOf(entries[end - ++rows]!);
  return rows;
}
