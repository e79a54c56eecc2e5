/*
 * Joins the handlers for external programs into one object and adds the update check, which draws
 * on both updates and cards.
 */
import { EXTERNAL_AGENT_IDS } from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';
import { cardsOf } from './cards.ts';
import { checkHandlers } from './checks.ts';
import { installHandlers } from './installs.ts';
import { limitHandlers } from './limits.ts';
import { signInHandlers } from './sign-ins.ts';
import { checkForUpdate } from './updates.ts';

export const programHandlers = (workspace: Workspace) => ({
  async 'external.checkUpdates'({ force }: { force: boolean }) {
    // The cards wait for all the checks, so they can show the updates these have just recorded.
    await Promise.all(EXTERNAL_AGENT_IDS.map((id) => checkForUpdate(workspace, id, force)));
    return cardsOf(workspace, true);
  },
  ...installHandlers(workspace),
  ...signInHandlers(workspace),
  ...checkHandlers(workspace),
  ...limitHandlers(workspace),
});
