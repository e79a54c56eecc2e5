const MIB = 1024 * 1024;
export const MAX_DOWNLOAD_BYTES = 10 * MIB;
const MAX_EXTRACT_BYTES = 25 * MIB;
const MAX_FILES = 1000;

const WORDS = {
  archive: { files: 'That archive has more than', bytes: 'That archive unpacks to more than' },
  folder: { files: 'That folder has more than', bytes: 'That folder holds more than' },
};

/** Counts one more file of the given size with each call, and fails once there are too many or too much. */
export function capGuard(subject: keyof typeof WORDS): (size: number) => void {
  let files = 0;
  let bytes = 0;
  return (size) => {
    files += 1;
    bytes += size;
    if (files > MAX_FILES) throw new Error(`${WORDS[subject].files} ${MAX_FILES} files.`);
    if (bytes > MAX_EXTRACT_BYTES) throw new Error(`${WORDS[subject].bytes} ${MAX_EXTRACT_BYTES / MIB} MiB.`);
  };
}
