// The engine with two tools for its agents.
import { standardParts } from '@corvelane/agents/runtime/standard-parts';
import { agentRuntime } from '@corvelane/agents/runtime/run-agent';
import { jsonSchema, tool } from 'ai';
import { runEngineProcess } from '../engine-process.ts';
import { workspaceServices } from '../services.ts';
import { orchestratorBy } from '../services/agents/service.ts';

/**
 * Asks for an object and nothing more. That its values are strings is only the type's word, so a
 * field may be missing, which is why `propose` has defaults.
 */
const inputSchema = jsonSchema<Record<string, string>>({ type: 'object' });

const { runAgent } = agentRuntime({
  ...standardParts,
  workspaceTools: (context, options) => ({
    ...standardParts.workspaceTools(context, options),
    ask_user: tool({
      inputSchema,
      needsApproval: true,
      // Runs once the call is approved. The answer is looked up by the id of the call, so two
      // questions in one run keep their answers apart.
      execute: (_, { toolCallId }) => context.answers.get(toolCallId) ?? 'no answer',
    }),
    create_task: tool({ inputSchema, execute: () => ({ status: 'proposed' }) }),
    propose: tool({
      inputSchema,
      async execute({ path = '', text = '' }, { toolCallId }) {
        const { engine, persona, runId, threadId } = context;
        const actor = { kind: 'agent' as const, id: persona.id };
        // With `propose` the text is handed in as a proposal in the agent's name, and the run,
        // thread and call ids tie it to the conversation that it came from.
        await engine['file.write']({ path, content: text, actor, propose: true, runId, threadId, toolCallId });
        return 'proposed';
      },
    }),
  }),
});

runEngineProcess({ ...workspaceServices, orchestrator: async () => orchestratorBy(runAgent) });
