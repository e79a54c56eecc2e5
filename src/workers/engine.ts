// The process that serves one workspace.
import { findModulesQuickly } from '@corvelane/shared/find-modules-quickly';

delete process.env['NODE_COMPILE_CACHE']; // the shell's, and not for the programs that are started from here
findModulesQuickly();
const { runEngineProcess } = await import('./engine-process.ts');
runEngineProcess();
