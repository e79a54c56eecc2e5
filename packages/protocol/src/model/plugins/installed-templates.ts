// What stays of a template once it is installed.
import { strictRecord, z } from '../../util/schema.ts';
import { ConnectorGrantMode } from '../vocabulary.ts';

export const TemplateId = z.string().regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/, 'must be a lowercase slug');
export type TemplateId = z.infer<typeof TemplateId>;

/** The id of the thread that the first run started, or "pending" until it does. */
export const FirstRun = z.string();
export type FirstRun = z.infer<typeof FirstRun>;
export const FIRST_RUN_PENDING = 'pending';

export const TemplateVersion = z.string().regex(/^\d+\.\d+\.\d+$/, 'must be MAJOR.MINOR.PATCH');

/** A connector that an installed agent is switched on for. */
export const TemplateGrant = strictRecord({
  agent: z.string(),
  /** A catalog connector's id, or the name of a connector that the bundle ships. */
  connector: z.string(),
  mode: ConnectorGrantMode,
  connected: z.boolean(),
});
export type TemplateGrant = z.infer<typeof TemplateGrant>;

/** What the workspace's settings remember of an installed template. */
export const TemplateInstallRecord = strictRecord({
  id: TemplateId,
  version: TemplateVersion,
  folder: z.string(),
  installedAt: z.string(),
  by: z.string(),
  firstRun: FirstRun,
  firstRunAgent: z.string(),
  firstRunMessage: z.string(),
  wrote: z.array(z.string()),
  /** Those not yet connected are switched on when the person adds the connector. */
  grants: z.array(TemplateGrant),
  /** What an install wrote before it stopped part-way, so that the next one does not write copies. */
  incomplete: strictRecord({ agents: z.array(z.string()), tasks: z.array(z.string()) }).optional(),
});
export type TemplateInstallRecord = z.infer<typeof TemplateInstallRecord>;
