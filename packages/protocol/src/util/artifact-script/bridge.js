// The board's calls to the workspace. The bridge refuses every call past its limit in a minute, so the board counts
// its own. PACE stands before this code in the block.

let spent = 0;
const waiting = [];

export const hasBridge = () => Boolean(window.cvl);

/** How many more pages may be read at this moment. */
export const roomForReads = () => Math.max(0, PACE.firstReads - spent);

export function countCall() {
  spent++;
  setTimeout(() => {
    spent--;
    for (const wake of waiting.splice(0)) wake();
  }, PACE.windowMs);
}

/** Makes one call. A refusal is an outcome, not an error. */
export async function callBridge(operation) {
  if (!hasBridge()) return { refused: true };
  countCall();
  try {
    return { value: await operation(window.cvl) };
  } catch (error) {
    return { refused: true, sentence: sentenceOf(error) };
  }
}

/** The same, as soon as the pace leaves room for it. */
export async function callInPace(operation) {
  while (hasBridge() && !roomForReads()) await new Promise((wake) => waiting.push(wake));
  return callBridge(operation);
}

export const sentenceOf = (error) => (typeof error?.message === 'string' ? error.message : String(error));
