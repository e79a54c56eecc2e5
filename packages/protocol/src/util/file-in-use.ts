import { textField } from './objects.ts';

/** An incoming version would replace a file that another application holds open. */
export class FileInUse extends Error {
  override readonly name = 'FileInUse';
  readonly path: string;

  constructor(path: string) {
    super(`another application holds ${path}`);
    this.path = path;
  }
}

/** Also true for the operating system's own way of saying so. */
export function isFileInUse(error: unknown): boolean {
  if (error instanceof FileInUse) return true;
  const code = textField(error, 'code');
  return code === 'EPERM' || code === 'EBUSY';
}
