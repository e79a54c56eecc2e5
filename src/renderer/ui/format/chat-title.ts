import { plainText } from '@corvelane/protocol/model/pages/plain-text';

/** A conversation without a title of its own is called by its first words, which may name pages as they were typed. */
export const chatTitle = (title: string | undefined): string => plainText(title ?? '') || 'Untitled chat';
