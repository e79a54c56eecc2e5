import { registerHooks, type ResolveFnOutput } from 'node:module';

const OWN_FILE = /^\.\.?\/.*\.ts$/;
const OWN_PACKAGE = '@corvelane/';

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
      if (!specifier.startsWith(OWN_PACKAGE)) return next(specifier, context);
      const found = ofPackages.get(specifier) ?? { ...next(specifier, context), shortCircuit: true };
      ofPackages.set(specifier, found);
      return found;
    },
  });
}
