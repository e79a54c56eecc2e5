import type { Extension } from '@codemirror/state';
import type { PluginEditorExtensions } from '../options.ts';

/** Plugins' decorations and what they change while somebody types. */
export const pluginExtensions = (_extensions: PluginEditorExtensions): Extension => [];
