// The real shell with a stand-in for its engine.
import { join } from 'node:path';
import { start } from '../start/start.ts';

await start(join(import.meta.dirname, 'engine-stand-in.ts'));
