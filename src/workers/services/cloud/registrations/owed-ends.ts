import { join } from 'node:path';
import { RegistrationSubject } from '@corvelane/protocol/model/cloud/cloud-registrations';
import { record, z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';

const OwedEnd = record({ ...RegistrationSubject.shape, workspaceId: z.string(), userId: z.string() });
export type OwedEnd = z.infer<typeof OwedEnd>;
const OwedEndsFile = record({ formatVersion: z.literal(1), ends: z.array(OwedEnd) });

/** Work that this device took back while the cloud could not be told. Until it has been, the cloud would run it as well. */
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
