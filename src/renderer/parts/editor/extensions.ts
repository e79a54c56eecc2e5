import type { CompletionSource } from '@codemirror/autocomplete';
import type { Extension } from '@codemirror/state';
import { callouts } from './blocks/callouts.ts';
import { quoteAndCodeLines } from './blocks/quote-and-code-lines.ts';
import { emojiAfterTime, emojiShortcodeCompletion } from './completions/emoji-shortcode-completion.ts';
import { slashCompletion } from './completions/slash-completion.ts';
import { linkKeys } from './links/link-keys.ts';
import { linkPopover } from './links/link-popover.ts';
import { markdownLinks } from './links/markdown-links.ts';
import { pageLinkCompletion } from './links/page-link-completion.ts';
import { imagesAndMedia } from './media/images-and-media.ts';
import { pageEmbeds } from './media/page-embeds.ts';
import type { EditorContext } from './options.ts';
import { livePreview } from './preview/live-preview.ts';
import { fileDrop } from './paste/file-drop.ts';
import { paste } from './paste/paste.ts';
import { snippetCompletion } from './plugins/snippet-completion.ts';
import { suggestionCompletion } from './plugins/suggestion-completion.ts';
import { headingAnchors } from './selection/heading-anchors.ts';
import { selectionBubble } from './selection/selection-bubble.ts';
import { tables } from './tables/tables.ts';

// Everything that an editor is made of beside its core. Each function answers `[]` when its editor has no use for it.
// Where two of them want the same text or event, the earlier one has it.
// Drawing takes `visibleDecorations`, or `constructs` for what is higher than its source or spans lines: both look only
// at what is on screen or has changed, so that a long page feels like a short one.

/** Markdown drawn in place; taken out in source mode. */
export const LIVE_PREVIEW: readonly ((context: EditorContext) => Extension)[] = [
  livePreview,
  imagesAndMedia,
  markdownLinks,
  quoteAndCodeLines,
  tables,
  callouts,
  pageEmbeds,
];

/** Part of the editor in every mode. */
export const ALWAYS: readonly ((context: EditorContext) => Extension)[] = [
  fileDrop,
  paste,
  selectionBubble,
  linkPopover,
  linkKeys,
  headingAnchors,
  emojiAfterTime,
];

export const COMPLETIONS: readonly ((context: EditorContext) => CompletionSource)[] = [
  pageLinkCompletion,
  slashCompletion,
  snippetCompletion,
  emojiShortcodeCompletion,
  suggestionCompletion,
];
