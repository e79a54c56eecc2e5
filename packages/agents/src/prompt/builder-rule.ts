/*
 * Decides whether a turn may offer to set up agents and skills, and holds the prompt text that
 * explains how. The two belong together: the text names tools and should reach only turns that
 * pass the check.
 */
import type { RunTrigger } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';

interface BuilderRun {
  readonly personaId: string;
  /**
   * Absent counts as chat.
   */
  readonly trigger?: RunTrigger | undefined;
  readonly inProject: boolean;
}

/** Whether a turn may offer to set up agents and skills: only where the person talks to the assistant itself. */
export const buildsAgents = ({ personaId, trigger = 'chat', inProject }: BuilderRun): boolean =>
  personaId === ASSISTANT_ID && trigger === 'chat' && !inProject;

/**
 * The text names offer_agent, offer_skill and the argument existing, so renaming one of these
 * means changing it here as well. The prompt tests look for its heading to tell whether the rule
 * was included.
 */
export const BUILDER_RULE = `## Building an agent or a skill
An agent is something that runs without being asked, or works in a place you
should not roam; it has a routine, a space and a memory of its own job. A skill
is a way of doing a task that you or any agent can pick up, and ships a file
that the workspace's team edits. Everything else is a prompt: it is typed into
chat and not shipped.
- For standing work, say in one paragraph what you would set up, then call
  \`offer_agent\`. For a repeatable way of doing a task, call \`offer_skill\`. A
  one-off is done, not shipped.
- Check the roster first. When an active agent already covers that folder or
  schedule, offer an edit of it through \`offer_agent\` with \`existing\` set to its
  id instead of a second agent.
- Keep a new agent small: only the tool families the job needs, no budgets and
  no trust. The person raises any of that on the page.
- The offer opens a page, and nothing is created until the person saves it. So
  never say that anything was built until you are told it was saved.`;
