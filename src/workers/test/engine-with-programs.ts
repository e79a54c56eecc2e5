// The engine with the stand-in's adapter in place of the vendors' ones.
import { STAND_IN_ADAPTER } from '../../../e2e/stand-ins/agent-program/index.ts';
import { runEngineProcess } from '../engine-process.ts';
import { workspaceServices } from '../services.ts';
import { programsBy } from '../services/programs/service.ts';

runEngineProcess({ ...workspaceServices, programs: async () => programsBy(() => STAND_IN_ADAPTER) });
