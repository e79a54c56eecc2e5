import { unzipSync } from 'fflate';

/** Files are unpacked in groups of about this size: all at once they could take more memory than there is. */
const GROUP_BYTES = 16 * 1024 * 1024;
/** Text takes a fraction of its room in an archive. Beyond this an archive was made to fill disks. */
const MOST_GROWTH = 200;
const HARMLESS_BYTES = 64 * 1024 * 1024;

interface ZipEntries {
  /** The files in it, in its own order. */
  names: string[];
  /** How much they say they are when unpacked, which they cannot exceed. */
  unpackedBytes: number;
  /** Cheapest in that order. */
  read: (name: string) => Uint8Array;
}

/** Fails for an archive that is damaged, or that grows out of all proportion. */
export function openZip(bytes: Uint8Array): ZipEntries {
  const groupOf = new Map<string, number>();
  let group = 0;
  let size = 0;
  let unpackedBytes = 0;
  unzipSync(bytes, {
    filter({ name, originalSize }) {
      if (name.endsWith('/')) return false;
      if (size > 0 && size + originalSize > GROUP_BYTES) {
        group += 1;
        size = 0;
      }
      size += originalSize;
      unpackedBytes += originalSize;
      groupOf.set(name, group);
      return false;
    },
  });
  if (unpackedBytes > Math.max(HARMLESS_BYTES, bytes.length * MOST_GROWTH)) {
    throw new Error('the archive unpacks to far more than it should');
  }
  const unpack = (isWanted: (name: string) => boolean): Record<string, Uint8Array> =>
    unzipSync(bytes, { filter: (entry) => isWanted(entry.name) });
  let unpacked: { group: number; files: Record<string, Uint8Array> } | undefined;
  return {
    names: [...groupOf.keys()],
    unpackedBytes,
    read(name) {
      const wanted = groupOf.get(name)!;
      try {
        if (unpacked?.group !== wanted) {
          unpacked = { group: wanted, files: unpack((each) => groupOf.get(each) === wanted) };
        }
        return unpacked.files[name]!;
      } catch {
        // One damaged file must not cost the others of its group.
        return unpack((each) => each === name)[name]!;
      }
    },
  };
}
