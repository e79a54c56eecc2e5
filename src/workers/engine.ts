// The process that serves one workspace. What is compiled once is kept for the next start, so this comes before all else.
import { enableCompileCache } from 'node:module';
import { findModulesQuickly } from '@corvelane/shared/find-modules-quickly';

enableCompileCache();
delete process.env['NODE_COMPILE_CACHE']; // is not for the programs that are started from here
findModulesQuickly();
const { runEngineProcess } = await import('./engine-process.ts');
runEngineProcess();
