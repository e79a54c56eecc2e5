// The process that serves one workspace. What is compiled once is kept for the next start, so this comes before all else.
import { enableCompileCache } from 'node:module';

enableCompileCache();
const { runEngineProcess } = await import('./engine-process.ts');
runEngineProcess();
