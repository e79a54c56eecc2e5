import { join } from 'node:path';
import { RegistrationSubject } from '@corvelane/protocol/model/cloud/cloud-registrations';
import { record, z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';

const OwedEnd = record({
  ...RegistrationSubject.shape,
  workspaceId: z.string(),
  userId: z.string(),
  /** Of the approval that was taken back, where it is known. A later one is another device's, and stands. */
  approvedAt: z.string().optional(),
  /** The approval was asked for here, and nobody heard whether it was given. If it was, it stands. */
  isAsked: z.boolean().optional(),
});
export type OwedEnd = z.infer<typeof OwedEnd>;
const OwedEndsFile = record({ formatVersion: z.literal(1), ends: z.array(OwedEnd) });

/**
 * Work that devices run again although the cloud may, because it could not be told or its answer was lost. Until that is
 * settled, both would run it.
 */
export class OwedEnds {
  readonly #file: VersionedStore<z.infer<typeof OwedEndsFile>>;
  constructor(root: string) {
    this.#file = versionedJsonStore({
      filePath: join(root, '.corvelane/cloud-ends.json'),
      schema: OwedEndsFile,
      format: { key: 'formatVersion', version: 1 },
      fresh: () => ({ formatVersion: 1, ends: [] }),
    });
  }

  async list(): Promise<readonly OwedEnd[]> {
    return (await this.#file.read()).ends;
  }
  add(end: OwedEnd): Promise<void> {
    return this.#change(end.subjectId, [end]);
  }
  /** It was told, or the work is to run in the cloud again. */
  async settled(subjectId: string): Promise<void> {
    if ((await this.list()).some((end) => end.subjectId === subjectId)) await this.#change(subjectId, []);
  }

  #change(subjectId: string, added: readonly OwedEnd[]): Promise<void> {
    return this.#file.update(({ ends }) => ({
      write: { formatVersion: 1, ends: [...ends.filter((end) => end.subjectId !== subjectId), ...added] },
      result: undefined,
    }));
  }
}
