import type { WorkerSecrets } from '@corvelane/shared/engine-messages';
import { NO_SECRETS } from '@corvelane/shared/no-secrets';

/** A part of the shell that keeps something the engine works with. */
export type SecretSource = () => Partial<WorkerSecrets> | Promise<Partial<WorkerSecrets>>;

export async function workerSecrets(sources: readonly SecretSource[]): Promise<WorkerSecrets> {
  const parts = await Promise.all(sources.map(async (source) => source()));
  return Object.assign({}, NO_SECRETS, ...parts) as WorkerSecrets;
}
