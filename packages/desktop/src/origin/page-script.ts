import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { pathToFileURL } from 'node:url';
import { withoutTypes } from './without-types.ts';

/**
 * One script out of a module for the page and all that it imports, as an expression whose value is the module's export
 * of that name. Modules name what they import and export one by one; neither defaults nor lists of exports are known.
 */
export function pageScript(module: URL, name: string): string {
  const linked = new Map<string, string>();
  const last = link(module, linked);
  return `(() => {\n'use strict';\n${[...linked.values()].join('\n')}\nreturn ${last}.${name};\n})()`;
}

const IMPORT = /^import\s*\{([^}]*)\}\s*from\s*'([^']+)';/gm;
const EXPORT = /^export (?=(?:async )?(?:function\*?|class|const|let) (\w+))/gm;

/** Adds a module after those that it imports, each as a function's result, and gives the variable that holds it. */
function link(file: URL, linked: Map<string, string>): string {
  const source = withoutTypes(readFileSync(file, 'utf8'));
  const exported = [...source.matchAll(EXPORT)].map(([, name]) => name);
  const body = source
    .replace(IMPORT, (_, names: string, from: string) => {
      const other = resolved(from, file);
      return `const {${names.replaceAll(' as ', ': ')}} = ${nameIn(linked, other) ?? link(other, linked)};`;
    })
    .replace(EXPORT, '');
  const name = `module${linked.size}`;
  linked.set(file.href, `const ${name} = (() => {\n${body}\nreturn { ${exported.join(', ')} };\n})();`);
  return name;
}

function nameIn(linked: ReadonlyMap<string, string>, file: URL): string | undefined {
  const at = [...linked.keys()].indexOf(file.href);
  return at === -1 ? undefined : `module${at}`;
}

const resolved = (target: string, from: URL): URL =>
  target.startsWith('.') ? new URL(target, from) : pathToFileURL(createRequire(from).resolve(target));
