// What people feel, each beside the bare work in the same run.
//   npm run bench [start|engine|rename|import|answers|port|typing|canvas|memory|in-use|protocol]…
import { measureAnswers } from './answers.ts';
import { measureCanvas } from './canvas.ts';
import { measureEngine } from './engine.ts';
import { isMissed, show } from './figure.ts';
import { measureImport } from './import.ts';
import { measureInUse } from './in-use.ts';
import { measureMemory } from './memory.ts';
import { measurePort } from './port.ts';
import { measureProtocol } from './protocol.ts';
import { measureRename } from './rename.ts';
import { measureStart } from './start.ts';
import { measureTyping } from './typing.ts';

/**
 * Keyed by the name given on the command line. Some measures return finished lines; the others
 * return figures, which `show` turns into lines.
 */
const measures = {
  start: async () => (await measureStart()).map(show),
  engine: async () => (await measureEngine()).map(show),
  rename: async () => (await measureRename()).map(show),
  import: async () => (await measureImport()).map(show),
  answers: measureAnswers,
  port: async () => (await measurePort()).map(show),
  typing: async () => (await measureTyping()).map(show),
  canvas: measureCanvas,
  memory: measureMemory,
  'in-use': measureInUse,
  protocol: measureProtocol,
};

/**
 * Without names everything runs. The order is that of the table, so `port start` still measures
 * the start first, and a name that isn't in the table runs nothing.
 */
const asked = process.argv.slice(2);
for (const [name, measure] of Object.entries(measures)) {
  if (asked.length > 0 && !asked.includes(name)) continue;
  // One after another, so that no measure slows the next.
  const lines = await measure();
  console.log(lines.join('\n'));
  // Sets the code without leaving, so the remaining measures still run and print.
  if (lines.some(isMissed)) process.exitCode = 1;
}
