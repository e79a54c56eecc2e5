import { TemplateId, TemplateInstallRecord } from '../../model/plugins/installed-templates.ts';
import {
  TemplateIndex,
  TemplateInstallPreview,
  TemplateInstallResult,
  TemplateSettings,
  TemplateSource,
} from '../../model/plugins/templates.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing } from './fields.ts';

export const templateMethods = {
  'template.index': method(
    record({ refresh: z.boolean().default(false) }),
    record({
      index: TemplateIndex.nullable(),
      fetchedAt: z.string().nullable(),
      /** The catalog was out of reach, and this is the last copy. */
      fromCache: z.boolean(),
    }),
  ),
  'template.previewInstall': method(
    record({ source: TemplateSource, settings: TemplateSettings }),
    TemplateInstallPreview,
  ),
  /** Installs a preview, which can be used once. */
  'template.install': method(
    record({
      previewId: z.string(),
      /** By "agent:" or "task:" and the name. A schedule that is left out stays on. */
      switches: z.record(z.string(), z.boolean()),
    }),
    TemplateInstallResult,
  ),
  'template.installed': method(Nothing, record({ records: z.array(TemplateInstallRecord) })),
  'template.startFirstRun': method(record({ id: TemplateId }), record({ threadId: z.string() })),
};
