import { handleIpc } from '../ipc/handle-ipc.ts';
import type { ShellPart } from '../shell.ts';

/** Cards for links to the web, which the page itself cannot reach. */
export const linkPreviewPart = (): ShellPart => ({
  channels(wire) {
    handleIpc(wire, 'fetch-link-meta', async (url) => {
      const { linkMeta } = await import('./link-meta.ts');
      return linkMeta(url);
    });
  },
});
