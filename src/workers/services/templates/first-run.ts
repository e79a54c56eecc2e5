/*
 * Finds the persona that an install record names, starts its run with the record's first message,
 * and returns the thread id, as a rule without waiting for the run to end.
 */
import { RpcError, UNKNOWN_AGENT } from '@corvelane/protocol';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type { Workspace } from '../../workspace/workspace.ts';

/** Lets the template's agent begin. Answers the conversation once it goes. */
export async function startFirstRun(
  { orchestrator }: Pick<Workspace, 'orchestrator'>,
  { firstRunAgent, firstRunMessage, folder, wrote }: TemplateInstallRecord,
): Promise<string> {
  const personas = await orchestrator.personas();
  const persona = personas.find(({ name }) => name === firstRunAgent);
  if (!persona) throw new RpcError(`${firstRunAgent} is not in this workspace.`, UNKNOWN_AGENT);
  let threadId: string | undefined;
  const { finished } = await orchestrator.start({
    persona,
    personas,
    prompt: firstRunMessage,
    trigger: 'install',
    install: { folder, wrote },
    onStarted: (run) => (threadId = run.threadId),
  });
  // With no id from onStarted, the finished run is the only place left to get it, so this waits
  // for the end.
  if (threadId === undefined) return (await finished).run.threadId;
  // Nobody awaits the run from here on; without this catch its failure would be an unhandled
  // rejection.
  finished.catch((error: unknown) => console.error('the first run of a template broke off', error));
  return threadId;
}
