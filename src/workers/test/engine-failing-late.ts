// The engine with a service that fails just after somebody typed in an open page.
import { setTimeout as pause } from 'node:timers/promises';
import { runEngineProcess } from '../engine-process.ts';
import { workspaceServices } from '../services.ts';

runEngineProcess({
  ...workspaceServices,
  templates: async () => ({
    async start({ engine }) {
      // oxlint-disable-next-line no-await-in-loop -- the window has yet to open it
      while (engine.openDocuments().length === 0) await pause(5);
      engine.openDocuments()[0]!.shadow.setText('typed just now', 'somebody', engine.stamp());
      throw new Error('no templates');
    },
  }),
});
