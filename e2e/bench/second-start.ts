// A process that has just started finds that no page changed, and prints how long that took.
//   node second-start.ts <workspace> [bare]
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { openIndexDb } from '@corvelane/core/db/index-db';
import { SearchIndex } from '@corvelane/core/search/full-text';
import { FileStore } from '@corvelane/storage';
import { timed } from './figure.ts';
import { filesBelow } from './large-workspace.ts';

const [root = '', bare] = process.argv.slice(2);
const db = openIndexDb(root);

async function findNoChange(): Promise<void> {
  const read = await new SearchIndex(db).rebuild(new FileStore(root));
  if (read > 0) throw new Error(`${read} pages were read again`);
}
const walk = (): void => filesBelow(join(root, 'Data')).forEach((path) => statSync(path));

process.stdout.write(String(await timed(bare ? walk : findNoChange)));
