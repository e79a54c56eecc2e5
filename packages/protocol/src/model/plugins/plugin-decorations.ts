// Apart from the package's index, since the RE2 engine takes longer to load than all the records together.
import { RE2JS } from 're2js';
import type { z } from '../../util/schema.ts';
import { PluginDecorationRules } from './plugin-editor.ts';

export function compilesAsRegex(pattern: string): boolean {
  try {
    RE2JS.compile(pattern);
    return true;
  } catch {
    return false;
  }
}

/** The content of a plugin's decorations file. */
export const PluginDecorationsFile = PluginDecorationRules.superRefine((rules, context) => {
  for (const [index, { match }] of rules.entries()) {
    if (match.pattern === undefined || compilesAsRegex(match.pattern)) continue;
    const message = 'pattern must be a valid regular expression';
    context.addIssue({ code: 'custom', path: [index, 'match'], message });
  }
});
export type PluginDecorationsFile = z.infer<typeof PluginDecorationsFile>;
