import { ownEntry, z } from '@corvelane/protocol/util/schema';
import { readJsonFileSync } from '@corvelane/storage/json-file';
import { writeJsonFile } from './write-or-log.ts';

const ProviderUrls = z.record(z.string(), z.string());
type ProviderUrls = z.infer<typeof ProviderUrls>;

/** Other addresses at which the person wants to reach their model providers. */
export interface ProviderUrlsFile {
  read(): ProviderUrls;
  /** A blank address goes back to the provider's own. */
  write(profileId: string, baseUrl: string): void;
}

export function providerUrlsFile(filePath: string): ProviderUrlsFile {
  const read = (): ProviderUrls => readJsonFileSync(filePath, ProviderUrls, () => ({}));
  return {
    read,
    write(profileId, baseUrl) {
      const { [profileId]: _, ...others } = read();
      const url = baseUrl.trim();
      writeJsonFile(filePath, url ? { ...others, [profileId]: url } : others);
    },
  };
}

export const baseUrlOf = (file: ProviderUrlsFile, profileId: string): string => ownEntry(file.read(), profileId) ?? '';
