import { registerHooks, type ResolveFnOutput } from 'node:module';

const OWN_FILE = /^\.\.?\/.*\.ts$/;
const OWN_PACKAGE = '@corvelane/';
const MODULE_OF_PACKAGE = /^@corvelane\/([^/]+)\/(.+)$/;
/** How zod names its messages in sixty languages, each a file. Ours speak one, which is imported by its own name. */
const MESSAGES = '../locales/index.js';

/**
 * For each import Node looks at the file, at its links and at the manifests above it, which is a fifth of the time that
 * a process of some hundred modules takes to load. Our own imports say exactly where they lead, so they are spared that.
 */
export function findModulesQuickly(): void {
  const ofPackages = new Map<string, ResolveFnOutput>();
  /** Where each of our packages keeps its modules: all give them away under the paths that they have there. */
  const folders = new Map<string, string>();
  registerHooks({
    resolve(specifier, context, next) {
      if (OWN_FILE.test(specifier) && context.parentURL?.endsWith('.ts')) {
        return ownModule(new URL(specifier, context.parentURL).href);
      }
      if (specifier === MESSAGES && context.parentURL?.includes('/zod/')) return next('../locales/en.js', context);
      if (!specifier.startsWith(OWN_PACKAGE)) return next(specifier, context);
      const known = ofPackages.get(specifier);
      if (known) return known;
      const [, name = '', path = ''] = MODULE_OF_PACKAGE.exec(specifier) ?? [];
      const folder = folders.get(name);
      const found = folder === undefined ? next(specifier, context) : ownModule(`${folder}${path}.ts`);
      if (path && found.url.endsWith(`/${path}.ts`)) folders.set(name, found.url.slice(0, -`${path}.ts`.length));
      const certain = { ...found, shortCircuit: true };
      ofPackages.set(specifier, certain);
      return certain;
    },
  });
}

const ownModule = (url: string): ResolveFnOutput => ({ url, format: 'module-typescript', shortCircuit: true });
