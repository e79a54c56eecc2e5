const KEPT_LINES = 200;
/** Enough for the kept lines with all that colours them. */
const KEPT_CHARS = 100_000;

/** What moves the cursor, colours text and names the window; the last of them may still be on its way. */
// oxlint-disable-next-line no-control-regex -- they begin with a control character
const SEQUENCES = /\x1b(?:\[[0-?]*[ -/]*(?:[@-~]|$)|\][^\x07\x1b]*(?:\x07|\x1b\\|\x1b?$)|[ -/]*(?:[0-~]|$))/g;

/** What a terminal has said, with the newest at its end. */
export const withChunk = (said: string, chunk: string): string => (said + chunk).slice(-KEPT_CHARS);

/** As plain lines. */
export const terminalText = (said: string): string =>
  said.replace(SEQUENCES, '').replace(/\r\n?/g, '\n').split('\n').slice(-KEPT_LINES).join('\n');

export const linksIn = (text: string): string[] => [...new Set(text.match(/https?:\/\/\S+/g))];
