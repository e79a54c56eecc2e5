import type { PendingQuestion } from '@corvelane/protocol';
import {
  splitPrefixedToolName,
  toolSlugOfId,
  toolSlugOfName,
} from '@corvelane/protocol/model/connectors/connector-tool-names';
import type { Engine } from '../../app/engine/engine.ts';

type Connectors = Pick<Engine, 'connectors'>;

/** By what the names of its tools begin with: a connector whose name gives no such word lends its tools its id. */
export function connectorNameOf({ connectors }: Connectors, slug: string): string | undefined {
  const named = connectors().flatMap(({ connector }) => (connector ? [connector] : []));
  const found =
    named.find(({ id }) => toolSlugOfId(id) === slug) ?? named.find(({ name }) => toolSlugOfName(name) === slug);
  return found?.name;
}

/** What an agent asks, with the connector that wants to do something under the name that the person knows. */
export function questionText(engine: Connectors, { question, kind, toolName = '' }: PendingQuestion): string {
  const asker = kind === 'connector' && splitPrefixedToolName(toolName);
  const name = asker && connectorNameOf(engine, asker.slug);
  return name ? `${name} wants to run ${asker.tool}.` : question;
}
