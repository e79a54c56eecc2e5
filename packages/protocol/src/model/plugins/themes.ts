import { manifestProblem } from '../../util/manifest-problem.ts';
import { isSafeFileName } from '../../util/names.ts';
import { record, z } from '../../util/schema.ts';

export const ThemeFolderName = z.string().min(1).refine(isSafeFileName, 'must be the name of a single folder');
export type ThemeFolderName = z.infer<typeof ThemeFolderName>;

const VARIABLE_NAME_SENTENCE = 'must be a --custom-property name';
/** A style sheet's custom property. */
export const ThemeVariableName = z.string().regex(/^--[A-Za-z0-9-]+$/, VARIABLE_NAME_SENTENCE);
export type ThemeVariableName = z.infer<typeof ThemeVariableName>;

/** A custom property that the person may adjust. */
export const ThemeVariable = record({
  name: ThemeVariableName,
  title: z.string().min(1),
  type: z.enum(['color', 'text', 'select']),
  default: z.string().min(1),
  options: z.array(z.string().min(1)).min(1).optional(),
}).refine(
  ({ type, options }) => (type === 'select') === (options !== undefined),
  'options belong to select variables only, and select requires them',
);
export type ThemeVariable = z.infer<typeof ThemeVariable>;

export const ThemeManifest = record({
  name: z.string().regex(/^[a-z0-9][a-z0-9-]*$/, 'must be a lowercase slug'),
  label: z.string().min(1),
  type: z.enum(['light', 'dark']),
  /** Two backgrounds and an accent, shown as the theme's preview. */
  swatches: z.array(z.string().min(1)).length(3),
  font: z.string().min(1).optional(),
  headingFont: z.string().min(1).optional(),
  vars: z.record(ThemeVariableName, z.string().min(1), VARIABLE_NAME_SENTENCE),
  variables: z.array(ThemeVariable).optional(),
});
export type ThemeManifest = z.infer<typeof ThemeManifest>;

export const ThemeRow = record({
  name: z.string(),
  manifest: ThemeManifest.optional(),
  /** Why the manifest could not be read or is not valid. */
  error: z.string().optional(),
  /** The plugin that carries the theme. */
  plugin: record({ id: z.string(), name: z.string() }).optional(),
});
export type ThemeRow = z.infer<typeof ThemeRow>;

export const themeManifestError = (value: unknown): string | null => manifestProblem(ThemeManifest, value);
