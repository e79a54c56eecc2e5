import type { ConnectorSetup } from '@corvelane/agents/connectors/connector-setup';
import type { Persona } from '@corvelane/protocol';
import type { Service } from '../../workspace/workspace.ts';

export interface Connectors {
  /** What an agent may use; null when that is nothing. */
  forPersona(persona: Persona): Promise<ConnectorSetup | null>;
}

/** This build has no connectors. */
export const connectors: Service<Connectors> = {
  start: () => ({ forPersona: () => Promise.resolve(null) }),
  handlers: () => ({ 'connector.list': () => ({ connectors: [] }) }),
};
