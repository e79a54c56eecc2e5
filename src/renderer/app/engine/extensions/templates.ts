import { signal } from '@angular/core';
import type { EngineClient, TemplateInstallRecord } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { afterQuiet, shownInOrder } from '../connection/reads.ts';

/** Ready-made sets of pages, agents and tasks. */
export function workspaceTemplates(client: EngineClient) {
  const templateInstalls = signal<TemplateInstallRecord[]>([]);
  const installedTemplates = async () => (await client['template.installed']({})).records;
  const refreshTemplateInstalls = shownInOrder(installedTemplates, (records) => templateInstalls.set(records));
  return {
    offers: {
      templateInstalls: templateInstalls.asReadonly(),
      installedTemplates,
      refreshTemplateInstalls,
    },
    hears: { 'settings.changed': afterQuiet('Reading the installed templates', refreshTemplateInstalls) },
    later: [refreshTemplateInstalls],
  } satisfies Concern<object>;
}
