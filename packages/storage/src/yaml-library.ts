import { createRequire } from 'node:module';
import type * as Yaml from 'yaml';

let library: typeof Yaml | undefined;

/** Loaded when it is first needed: it is seventy files, and most frontmatter is simple enough to be read without it. */
export const yamlLibrary = (): typeof Yaml => (library ??= createRequire(import.meta.url)('yaml') as typeof Yaml);
