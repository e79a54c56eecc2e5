import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  placeProgram,
  STAND_IN_ADAPTER,
  type ProgramName,
  type Scenario,
  type StandInProgram,
} from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { createExternalAgentsHost, type ExternalAgentsHost } from '../installed/host.ts';

/** A host of its own with one stand-in program on it. */
export interface Workbench {
  readonly dir: string;
  readonly host: ExternalAgentsHost;
  readonly program: StandInProgram;
  close(): Promise<void>;
}

export async function openWorkbench(
  agentId: ProgramName,
  scenario: Scenario = {},
  workspaceRoot?: string,
): Promise<Workbench> {
  // Each bench gets a folder of its own, so tests cannot see each other's state.
  const dir = mkdtempSync(join(tmpdir(), 'programs-'));
  const host = createExternalAgentsHost({
    externalAgentsDir: join(dir, 'external-agents'),
    workspaceRoot: workspaceRoot ?? join(dir, 'workspace'),
    nodeExecPath: process.execPath,
    appVersion: '1.2.3',
    resolveAdapter: () => STAND_IN_ADAPTER,
  });
  const program = await placeProgram(agentId, join(dir, 'program'), scenario);
  // A workspace root that the caller passed in is not deleted here.
  return { dir, host, program, close: () => rm(dir, { recursive: true, force: true }) };
}
