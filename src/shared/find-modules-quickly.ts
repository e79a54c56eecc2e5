import { registerHooks, type ResolveFnOutput } from 'node:module';

const OWN_FILE = /^\.\.?\/.*\.ts$/;
const OWN_PACKAGE = '@corvelane/';
/** How zod names its messages in sixty languages, each a file. Ours speak one, which is imported by its own name. */
const MESSAGES = '../locales/index.js';

/**
 * For each import Node looks at the file, at its links and at the manifests above it, which is a fifth of the time that
 * a process of some hundred modules takes to load. Our own imports say exactly where they lead, so they are spared that.
 */
export function findModulesQuickly(): void {
  const ofPackages = new Map<string, ResolveFnOutput>();
  registerHooks({
    resolve(specifier, context, next) {
      if (OWN_FILE.test(specifier) && context.parentURL?.endsWith('.ts')) {
        return { url: new URL(specifier, context.parentURL).href, format: 'module-typescript', shortCircuit: true };
      }
      if (specifier === MESSAGES && context.parentURL?.includes('/zod/')) return next('../locales/en.js', context);
      if (!specifier.startsWith(OWN_PACKAGE)) return next(specifier, context);
      const found = ofPackages.get(specifier) ?? { ...next(specifier, context), shortCircuit: true };
      ofPackages.set(specifier, found);
      return found;
    },
  });
}
