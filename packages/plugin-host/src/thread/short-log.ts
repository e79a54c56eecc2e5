import type { PluginLogLine } from '../host-bridge.ts';
import { Pace } from '../pace.ts';

const LONGEST_LINE = 10_000;
const LINES_PER_SECOND = 50;
const LINES_TOGETHER = 200;

/** Passes on what a person could read, and says how many lines it left out. */
export function shortLog(log: (line: PluginLogLine) => void): (line: PluginLogLine) => void {
  const pace = new Pace(LINES_PER_SECOND, LINES_TOGETHER);
  let leftOut = 0;
  return (line) => {
    if (pace.wait > 0) {
      leftOut += 1;
      return;
    }
    pace.pay();
    const text = line.text.length > LONGEST_LINE ? `${line.text.slice(0, LONGEST_LINE)}…` : line.text;
    log({ ...line, text: leftOut > 0 ? `(${leftOut} lines left out) ${text}` : text });
    leftOut = 0;
  };
}
