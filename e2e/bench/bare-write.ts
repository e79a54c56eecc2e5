import { open, rename } from 'node:fs/promises';
import { dirname } from 'node:path';

/** The least that survives a power loss: the text synced, then its name. */
export async function writeBare(path: string, text: string): Promise<void> {
  const file = await open(`${path}.tmp`, 'w');
  await file.writeFile(text);
  await file.sync();
  await file.close();
  await rename(`${path}.tmp`, path);
  const folder = await open(dirname(path), 'r');
  await folder.sync();
  await folder.close();
}
