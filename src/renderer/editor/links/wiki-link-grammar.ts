import type { MarkdownConfig } from '@lezer/markdown';

export const wikiLinkGrammar: MarkdownConfig = {};
