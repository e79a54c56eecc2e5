/*
 * Turns the stored state of the agent programs into one model list for each usable program, in the
 * order of EXTERNAL_AGENT_IDS.
 */
import {
  EXTERNAL_AGENT_IDS,
  EXTERNAL_AGENT_LABELS,
  type ExternalAgentsState,
} from '@corvelane/protocol/model/agents/external-agents';
import type { ExternalCatalog } from '../../models/lists/external-models.ts';

/** Leaves the choice to the program. */
export const DEFAULT_MODEL = { id: 'default', label: 'Default' } as const;

/** The models of the programs that can be used now. */
export const externalCatalogsFrom = (
  { agents }: ExternalAgentsState,
  disabledProviders: readonly string[],
): ExternalCatalog[] =>
  EXTERNAL_AGENT_IDS.flatMap((id) => {
    const { installed, signedIn, models = [] } = agents[id] ?? {};
    if (!installed || !signedIn || disabledProviders.includes(id)) return [];
    // A program may itself report a model with the id "default". Dropping it keeps that id single,
    // under our label.
    const others = models.filter((model) => model.id !== DEFAULT_MODEL.id);
    return [{ id, label: EXTERNAL_AGENT_LABELS[id].agent, models: [DEFAULT_MODEL, ...others] }];
  });
