import type { Engine } from '../engine/engine.ts';
import { contentHandlers } from './content.ts';
import { importHandlers } from './imports.ts';
import { packageHandlers } from './packages.ts';

/** What the engine answers alone. What needs more services is laid over it. */
export const engineHandlers = (engine: Engine) => ({
  ...contentHandlers(engine),
  ...packageHandlers(engine),
  ...importHandlers(engine),
});
