import { classifyFile } from '../paths/file-kinds.ts';

const MIB = 1024 * 1024;

export const MAX_ATTACHMENTS = 20;
export const MAX_ATTACHMENT_NAME = 200;
export const MAX_ATTACHMENT_BYTES = 100 * MIB;
/** Images and PDFs are sent to the model as they are. */
export const MAX_NATIVE_ATTACHMENT_BYTES = 32 * MIB;

export function maxBytesFor(name: string): number {
  const kind = classifyFile(name);
  return kind === 'image' || kind === 'pdf' ? MAX_NATIVE_ATTACHMENT_BYTES : MAX_ATTACHMENT_BYTES;
}

export function attachmentOverMaxBytes(name: string): string {
  return `over the ${maxBytesFor(name)}-byte limit for one attachment`;
}

/** For the files that a project is created with. */
export const MAX_PROJECT_UPLOADS = 20;
export const MAX_PROJECT_UPLOAD_BYTES = 50 * MIB;

export function projectUploadLimits(): string {
  return `Attach at most ${MAX_PROJECT_UPLOADS} files, ${MAX_PROJECT_UPLOAD_BYTES / MIB} MB each.`;
}
