import { record, z } from '@corvelane/protocol/util/schema';
import { readJsonFileSync } from '@corvelane/storage/json-file';
import { writeJsonFile } from './write-or-log.ts';

/** What the application remembers on this device from one start to the next. */
export const AppPointer = record({
  lastWorkspace: z.string().optional(),
  /** The latest first. */
  recentWorkspaces: z.array(z.string()).optional(),
  /** Holds for every workspace. */
  onboarding: record({ completedAt: z.string() }).optional(),
  /** The window's place in its normal state. */
  window: record({
    x: z.number(),
    y: z.number(),
    width: z.number(),
    height: z.number(),
    maximized: z.boolean(),
  }).optional(),
  /** What the window shows before the workspace's own theme is known. */
  startupBackground: z.string().optional(),
  /** The accounts for which the person did not want to add this device's personal folder. */
  personalImportDeclined: z.array(z.string()).optional(),
});
export type AppPointer = z.infer<typeof AppPointer>;

export interface AppPointerFile {
  read(): AppPointer;
  write(pointer: AppPointer): void;
}

export function appPointerFile(filePath: string): AppPointerFile {
  return {
    read: () => readJsonFileSync(filePath, AppPointer, () => ({})),
    write: (pointer) => writeJsonFile(filePath, pointer),
  };
}

/** Changes some fields and leaves the others as they are on disk. */
export function patchPointer(file: AppPointerFile, patch: AppPointer): void {
  file.write({ ...file.read(), ...patch });
}
