import { decodeText } from '@corvelane/storage/text-encoding';

/** Decodes a text file that is taken over from outside, where its byte-order mark has done its work. */
export const importedText = (bytes: Uint8Array): string => decodeText(bytes).replace(/^\uFEFF/, '');
