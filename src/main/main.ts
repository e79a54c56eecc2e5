import { enableCompileCache } from 'node:module';

// Before anything else is loaded, so that all of it comes out of the cache at the next start.
enableCompileCache();
const { start } = await import('./start/start.ts');
await start();
