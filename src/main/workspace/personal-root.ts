import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';

/** Makes the folders in which the person finds their own agents, skills and integrations. */
export async function ensurePersonalRoot(root: string): Promise<void> {
  await Promise.all(['Agents', 'Skills', 'Integrations'].map((name) => mkdir(join(root, name), { recursive: true })));
}
