import { signal } from '@angular/core';
import type { EngineClient, TemplateInstallRecord, TemplateSettings, TemplateSource } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { logged } from '../connection/reads.ts';
import type { Params } from '../contract.ts';

/** Ready-made sets of pages, agents and tasks. */
export function workspaceTemplates(client: EngineClient) {
  const templateInstalls = signal<TemplateInstallRecord[]>([]);
  const installedTemplates = async () => (await client['template.installed']({})).records;
  const refreshTemplateInstalls = async (): Promise<void> => templateInstalls.set(await installedTemplates());
  return {
    offers: {
      templateInstalls: templateInstalls.asReadonly(),
      installedTemplates,
      refreshTemplateInstalls,
      templateIndex: (refresh = false) => client['template.index']({ refresh }),
      previewTemplateInstall: (source: TemplateSource, settings: TemplateSettings) =>
        client['template.previewInstall']({ source, settings }),
      installTemplate: async (previewId: string, switches: Params<'template.install'>['switches']) => {
        const result = await client['template.install']({ previewId, switches });
        // The template is installed, whatever becomes of the list.
        await refreshTemplateInstalls().catch(logged('the installed templates could not be read after an install'));
        return result;
      },
      startTemplateFirstRun: async (id: string): Promise<string> => {
        const { threadId } = await client['template.startFirstRun']({ id });
        await refreshTemplateInstalls();
        return threadId;
      },
    },
    later: [refreshTemplateInstalls],
  } satisfies Concern<object>;
}
