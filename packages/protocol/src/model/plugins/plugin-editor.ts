// What plugins add to the page editor without running code.
import { record, z } from '../../util/schema.ts';

/** Of the names under which a plugin's worker script tells its editor script something. */
export const PLUGIN_EDITOR_CONTEXT_KEY_MAX = 64;

export const PluginSnippet = record({
  // Snippets share one completion list with the editor's own slash menu.
  trigger: z
    .string()
    .min(1)
    .max(32)
    .regex(/^(?!\/)\S*$/, 'must not contain whitespace, and must not start with a slash'),
  snippet: z.string().min(1).max(2048),
  detail: z.string().min(1).max(120).optional(),
});
export type PluginSnippet = z.infer<typeof PluginSnippet>;
export const PluginSnippetsFile = z.array(PluginSnippet).max(100);
export type PluginSnippetsFile = z.infer<typeof PluginSnippetsFile>;

/** Colours of the active theme, so that decorations follow it. */
export const PLUGIN_DECORATION_COLORS = [
  'fg',
  'muted',
  'accent',
  'link',
  'code-keyword',
  'code-string',
  'code-number',
  'code-comment',
  'code-function',
  'code-type',
  'code-operator',
  'code-property',
] as const;
export const PluginDecorationColor = z.enum(PLUGIN_DECORATION_COLORS);
export type PluginDecorationColor = z.infer<typeof PluginDecorationColor>;

export const PluginDecorationMatch = record({
  /** A regular expression in RE2 syntax. */
  pattern: z.string().min(1).max(200).optional(),
  /** Limits the rule to pages whose frontmatter says so. */
  frontmatter: record({ key: z.string().min(1).max(64), equals: z.string().min(1).max(200) }).optional(),
}).refine(
  ({ pattern, frontmatter }) => pattern !== undefined || frontmatter !== undefined,
  'must set a pattern, a frontmatter test, or both',
);
export type PluginDecorationMatch = z.infer<typeof PluginDecorationMatch>;

export const PluginDecorationStyle = record({
  color: PluginDecorationColor.optional(),
  bold: z.boolean().optional(),
  italic: z.boolean().optional(),
  underline: z.boolean().optional(),
}).refine(
  ({ color, bold, italic, underline }) => color !== undefined || bold || italic || underline,
  'must set a color, or one of bold, italic and underline',
);
export type PluginDecorationStyle = z.infer<typeof PluginDecorationStyle>;

export const PluginDecorationRule = record({ match: PluginDecorationMatch, style: PluginDecorationStyle });
export type PluginDecorationRule = z.infer<typeof PluginDecorationRule>;
export const PluginDecorationRules = z.array(PluginDecorationRule).max(50);
export type PluginDecorationRules = z.infer<typeof PluginDecorationRules>;

/** Handed to the editor for each enabled plugin that adds to it; the files were checked when they were read. */
export const PluginEditorContribution = record({
  pluginId: z.string().min(1),
  snippets: PluginSnippetsFile,
  decorations: PluginDecorationRules,
  suggest: z.boolean(),
});
export type PluginEditorContribution = z.infer<typeof PluginEditorContribution>;

/** A plugin whose snippets or decorations could not be used, and why. */
export const PluginEditorBreakage = record({ pluginId: z.string().min(1), sentence: z.string().min(1) });
export type PluginEditorBreakage = z.infer<typeof PluginEditorBreakage>;
