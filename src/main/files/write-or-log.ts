import { writeFileAtomicSync } from '@corvelane/storage/atomic-write';

/** A failure is logged only: the running application goes on with what it has. */
export function writeJsonFile(path: string, value: object): void {
  writeOrLog(path, `${JSON.stringify(value, null, 2)}\n`);
}

/** Whether it was written. */
export function writeOrLog(path: string, data: string | Uint8Array, options?: { mode: number }): boolean {
  try {
    writeFileAtomicSync(path, data, options);
    return true;
  } catch (error) {
    console.error(`could not write ${path}`, error);
    return false;
  }
}
