/*
 * Builds the names of models from references such as `codex:gpt-5`, taking the label from the
 * catalogs and the bare id where they have none.
 */
import { EXTERNAL_AGENT_LABELS, externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { parseModelRef, type ProviderCatalog } from '@corvelane/protocol/model/agents/models';
import { catalogModel } from './models.ts';

// How a model reference reads. An agent program of another maker lends its name to its models.

type Catalogs = readonly ProviderCatalog[];

export function modelLabel(ref: string, catalogs: Catalogs): string {
  const program = externalAgentOf(ref);
  // Without a colon `indexOf` gives -1, so the slice starts at 0 and keeps the whole reference.
  const modelId = ref.slice(ref.indexOf(':') + 1);
  if (!program) return modelId;
  const { agent } = EXTERNAL_AGENT_LABELS[program];
  // "default" names no model, so the agent stands alone.
  return modelId === 'default' ? agent : `${agent} · ${catalogModel(ref, catalogs)?.label ?? modelId}`;
}

/** For a small button. */
export function shortModelLabel(ref: string, catalogs: Catalogs): string {
  const parsed = parseModelRef(ref);
  if (!parsed) return ref;
  const program = externalAgentOf(ref);
  if (program && parsed.modelId === 'default') return EXTERNAL_AGENT_LABELS[program].agent;
  // "Claude Sonnet 4" becomes "Sonnet 4".
  return (catalogModel(ref, catalogs)?.label ?? parsed.modelId).replace(/^Claude /, '');
}

export function programName(ref: string): string {
  const program = externalAgentOf(ref);
  return program ? EXTERNAL_AGENT_LABELS[program].program : '';
}
