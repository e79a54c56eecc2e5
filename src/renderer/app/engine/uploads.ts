import type { AttachmentUpload } from '@corvelane/protocol';

export const bytesOf = async (file: File): Promise<Uint8Array<ArrayBuffer>> => new Uint8Array(await file.arrayBuffer());

export const uploadsOf = (files: readonly File[] = []): Promise<AttachmentUpload[]> =>
  Promise.all(files.map(async (file) => ({ name: file.name, bytes: await bytesOf(file) })));
