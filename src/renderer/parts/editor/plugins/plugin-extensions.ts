import type { Extension } from '@codemirror/state';
import type { PluginEditorExtensions } from '../options.ts';
import { pluginDecorations } from './decorations.ts';
import { onTypeHook } from './on-type.ts';

/** Plugins' decorations and what they change while somebody types. */
export const pluginExtensions = (extensions: PluginEditorExtensions): Extension => [
  pluginDecorations(extensions),
  extensions.onType ? onTypeHook(extensions.onType) : [],
];
