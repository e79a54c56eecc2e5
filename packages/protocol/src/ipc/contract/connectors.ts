import {
  Connector,
  ConnectorAuth,
  ConnectorFields,
  ConnectorListRow,
  ConnectorToolCache,
} from '../../model/connectors/connectors.ts';
import { DefinitionScope } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { byId, Count, Nothing, Texts, TextMap } from './fields.ts';

const { command, args, env, headers, secrets, bundle } = ConnectorFields.shape;

/** At least one of the four sources must be given. */
const NewConnectors = record({
  /** An entry of the built-in catalog. */
  catalog: ConnectorFields.pick({
    transport: true,
    url: true,
    secrets: true,
    headers: true,
    command: true,
    args: true,
    env: true,
    signIn: true,
  })
    .extend({ id: z.string(), name: z.string(), auth: ConnectorAuth })
    .optional(),
  custom: record({ name: z.string(), url: z.string(), headers }).optional(),
  /** The text of another program's configuration. */
  pastedConfig: z.string().optional(),
  /** An unpacked bundle; the folder that it lies in is named by the id. */
  bundle: record({
    id: z.string(),
    name: z.string(),
    command: command.unwrap(),
    args,
    env,
    secrets,
    meta: bundle.unwrap(),
  }).optional(),
  scope: DefinitionScope.optional(),
});

const ConnectorPatch = Connector.pick({
  notes: true,
  headers: true,
  url: true,
  tools: true,
  reviewed: true,
  command: true,
  args: true,
  env: true,
  bundle: true,
  secrets: true,
  auth: true,
}).partial();

export const connectorMethods = {
  'connector.list': method(Nothing, record({ connectors: z.array(ConnectorListRow) })),
  'connector.get': method(
    byId,
    record({
      connector: Connector,
      cache: ConnectorToolCache.nullable(),
      /** What each tool costs in every request to a model, by its name. */
      toolTokens: z.record(z.string(), Count),
    }),
  ),
  'connector.create': method(
    NewConnectors,
    // Secrets found in pasted text, by connector id, colon and name: for the shell's keychain, never for a page.
    record({
      ids: Texts,
      extractedSecrets: TextMap.optional(),
      /** Names in the pasted text of which nothing could be made. */
      failed: Texts.optional(),
    }),
  ),
  'connector.update': method(record({ id: z.string(), patch: ConnectorPatch }), record({ connector: Connector })),
  /** Takes the connector off its agents; the page may stay, to connect again later. */
  'connector.remove': method(record({ id: z.string(), deletePage: z.boolean() }), record({ removedFromAgents: Texts })),
  'connector.refreshTools': method(byId, record({ cache: ConnectorToolCache })),
  'connector.test': method(
    byId,
    record({
      ok: z.boolean(),
      toolCount: z.int().optional(),
      readOnlyCount: z.int().optional(),
      error: z.string().optional(),
      unauthorized: z.boolean().optional(),
    }),
  ),
  /** For servers that sign the person in through tools of their own. */
  'connector.signIn': method(
    record({ id: z.string(), step: z.enum(['start', 'check']) }),
    record({
      status: z.enum(['pending', 'signed-in', 'failed']),
      verificationUrl: z.string().optional(),
      userCode: z.string().optional(),
      message: z.string().optional(),
    }),
  ),
};
