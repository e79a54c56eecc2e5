// Plain JavaScript: Node loads its own reader of types only where something is not in the cache, and that takes longer
// than all the rest up to the browser's start.
import { enableCompileCache } from 'node:module';

// Not among the temporary files, which a restart of the computer clears away and other people can write to.
enableCompileCache(`${import.meta.dirname}/../../dist/compiled`);
const { findModulesQuickly } = await import('@corvelane/shared/find-modules-quickly');
findModulesQuickly();
const { start } = await import('./start/start.ts');
await start();
