import type { EngineHandlers } from '@corvelane/protocol';
import type { Engine } from '../engine/engine.ts';
import { absentServices } from './absent-services.ts';
import { contentHandlers } from './content.ts';
import { importHandlers } from './imports.ts';
import { packageHandlers } from './packages.ts';

/** Answers every method of the contract from the engine alone; what needs more services is laid over it. */
export const engineHandlers = (engine: Engine): EngineHandlers => ({
  ...absentServices,
  ...contentHandlers(engine),
  ...packageHandlers(engine),
  ...importHandlers(engine),
});
