// A shell that dies without a word; the test looks after its child.
import { join } from 'node:path';
import { startChild } from '../ports/child.ts';

const child = startChild(join(import.meta.dirname, 'echo-child.ts'), 'orphan');
child.post({ echo: 'ready', ...(process.argv[2] && { saveTo: process.argv[2] }) });
child.onMessage(() => console.log(child.pid));
