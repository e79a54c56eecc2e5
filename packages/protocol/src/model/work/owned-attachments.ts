// A file attached to a task or project carries its owner's id before its own name.

// The names come from any system, so both separators count.
const baseName = (path: string): string => path.split(/[/\\]/).at(-1)!;

export const taskAttachmentName = (ownerId: string, fileName: string): string => `${ownerId}-${baseName(fileName)}`;

/** The file's own name again, as when it is copied to another owner. */
export const taskAttachmentOriginalName = (path: string): string =>
  baseName(path).replace(/^(?:tsk|prj)_[a-z0-9]+-/, '');

export const isOwnedTaskAttachment = (ownerId: string, path: string): boolean =>
  baseName(path).startsWith(`${ownerId}-`);
