/*
 * Wraps the engine client's template calls, and reads the list of installs again after those that
 * change it. Both functions are taken off the engine here, so refreshTemplateInstalls is called
 * without a this.
 */
import type { TemplateSettings, TemplateSource } from '@corvelane/protocol';
import { logged } from '../../app/engine/connection/reads.ts';
import type { Params } from '../../app/engine/contract.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';

/** What templates there are, and how one is installed and begun. */
export function templateGallery({ client, refreshTemplateInstalls }: EngineService) {
  return {
    templateIndex: (refresh = false) => client['template.index']({ refresh }),
    previewTemplateInstall: (source: TemplateSource, settings: TemplateSettings) =>
      client['template.previewInstall']({ source, settings }),
    // Takes the id of a preview in place of source and settings. The result is returned even when
    // reading the list again fails.
    installTemplate: async (previewId: string, switches: Params<'template.install'>['switches']) => {
      const result = await client['template.install']({ previewId, switches });
      // The template is installed, whatever becomes of the list.
      await refreshTemplateInstalls().catch(logged('the installed templates could not be read after an install'));
      return result;
    },
    // Answers with the thread of the first run, after the installs have been read again.
    startTemplateFirstRun: async (id: string): Promise<string> => {
      const { threadId } = await client['template.startFirstRun']({ id });
      await refreshTemplateInstalls();
      return threadId;
    },
  };
}
