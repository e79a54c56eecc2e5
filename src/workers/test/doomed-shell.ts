// A shell that dies without a word while a page has unsaved text; the test looks after its engine.
import { startEngine } from './running-engine.ts';

const [root = '', script = '', text = ''] = process.argv.slice(2);
const { child, window } = startEngine({ root, script });
const { ask } = await window();
await ask['doc.open']({ path: 'Plan.md', seed: { text } });
process.stdout.write(`${child.pid}\n`, () => process.kill(process.pid, 'SIGKILL'));
