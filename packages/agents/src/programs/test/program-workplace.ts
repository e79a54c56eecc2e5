import type { ProgramName, Scenario, StandInProgram } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { createRegistry } from '../../models/registry.ts';
import { standardParts } from '../../runtime/standard-parts.ts';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import type { TurnResult } from '../../runtime/turn/turn-params.ts';
import type { TurnParts } from '../../runtime/turn/turn-parts.ts';
import type { ExternalAgentsHost } from '../installed/host.ts';
import { openWorkbench } from './workbench.ts';

export interface ProgramWorkplace extends Omit<Workplace, 'close'> {
  readonly host: ExternalAgentsHost;
  readonly program: StandInProgram;
  close(): Promise<void>;
}

/** A folder whose agent works on an installed program, with the build's own tools. */
export async function openProgramWorkplace(
  agentId: ProgramName,
  scenario: Scenario = {},
  parts: Partial<TurnParts> = {},
): Promise<ProgramWorkplace> {
  // Without the time sentence, prompts can be compared word for word. The caller's parts come last
  // and can bring it back.
  const place = await openWorkplace({ parts: { ...standardParts, timeSentence: () => '', ...parts } });
  const bench = await openWorkbench(agentId, scenario, place.root);
  const { host, program } = bench;
  // Marks the program as installed and signed in, with no real installation or sign-in before the
  // turn.
  await host.state.patch(agentId, {
    installed: { version: '1', path: program.executable, source: 'installed' },
    signedIn: true,
  });
  const external = [{ id: agentId, label: 'Program', models: [{ id: 'default', label: 'Default' }] }];
  const registry = createRegistry(() => ({ ...place.inputs, external }));
  // `wish` is spread last, so a test can replace the defaults, for example with `modelRef:
  // 'openai:scripted'` to let another model answer in the same thread.
  const say = (prompt: string, wish = {}): Promise<TurnResult> =>
    place.say(prompt, { threadId: 'talk', modelRef: `${agentId}:default`, registry, externalAgents: host, ...wish });
  return {
    ...place,
    say,
    host,
    program,
    async close() {
      // The workplace closes first, while the folder with the program still exists.
      await place.close();
      await bench.close();
    },
  };
}
