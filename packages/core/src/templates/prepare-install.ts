import { RpcError, TEMPLATE_INVALID } from '@corvelane/protocol';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type { TemplateManifest, TemplateSettings } from '@corvelane/protocol/model/plugins/templates';
import type { InstallPlan } from './install-plan.ts';
import { planInstall } from './plan-install.ts';
import { readBundle } from './read-bundle.ts';
import { TemplateInvalid } from './template-invalid.ts';
import { validateBundle } from './validate-bundle.ts';
import { sameName, type WorkspaceView } from './workspace-view.ts';

export interface PreparedInstall {
  readonly manifest: TemplateManifest;
  readonly plan: InstallPlan;
  /** The record of an install that was cut short, which this one takes up again. */
  readonly before: TemplateInstallRecord | undefined;
}

interface Preparing {
  readonly settings: TemplateSettings;
  readonly view: WorkspaceView;
  readonly records: Readonly<Record<string, TemplateInstallRecord>>;
  /** The template that the folder must hold. */
  readonly expected?: string | undefined;
}

/** Reads, checks and plans. Holds all that the install needs, so the folder may go afterwards. */
export async function prepareInstall(
  folder: string,
  { settings, view, records, expected }: Preparing,
): Promise<PreparedInstall> {
  try {
    const bundle = await readBundle(folder);
    const { manifest } = bundle;
    if (expected !== undefined && manifest.id !== expected) {
      throw new TemplateInvalid(`the archive holds ${manifest.id}, not ${expected}`);
    }
    const reasons = validateBundle(bundle, { knownSkills: await view.skillKeys() });
    if (reasons.length > 0) throw new TemplateInvalid(...reasons);
    const before = interrupted(records[manifest.id], manifest, settings);
    return { manifest, before, plan: await planInstall(bundle, settings, view, before?.incomplete) };
  } catch (error) {
    throw error instanceof TemplateInvalid ? new RpcError(error.message, TEMPLATE_INVALID) : error;
  }
}

/** What agents were told of one folder does not hold for another, so only the same install is taken up. */
const interrupted = (
  record: TemplateInstallRecord | undefined,
  { version }: TemplateManifest,
  { destination }: TemplateSettings,
): TemplateInstallRecord | undefined =>
  record?.incomplete && record.version === version && sameName(record.folder, destination) ? record : undefined;
