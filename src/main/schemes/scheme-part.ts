/*
 * Connects one document store to three users: the page puts HTML in over IPC and gets a token, the
 * sandbox scheme hands the HTML out by that token as host, and the window's link handler filters
 * addresses by the links noted on registering.
 */
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { onePlaceAtATime } from './frame-links.ts';
import { SandboxDocuments } from './sandbox-documents.ts';
import { assetAnswer, attachmentAnswer } from './workspace-assets.ts';

/** The addresses under which pages find files and sandbox documents. */
export function schemePart(shell: Shell): ShellPart {
  const { origin } = shell;
  const documents = new SandboxDocuments();
  origin.serve('cvl-asset', (ask) => assetAnswer(shell, ask));
  origin.serve('cvl-attachment', (ask) => attachmentAnswer(shell, ask));
  origin.serve('cvl-sandbox', async (ask) => documents.answer(ask));
  return {
    channels(wire) {
      const { window } = shell.main!;
      window.onFrameLeave(onePlaceAtATime(window, (address) => documents.withoutCargo(address)));
      handleIpc(wire, 'sandbox-document.register', (html, { topFrame }) =>
        topFrame ? documents.register(html) : { ok: false as const, code: 'permission-denied' },
      );
      // Revoking takes the document and drops the result, which also clears its timer; an unknown
      // token changes nothing.
      handleIpc(wire, 'sandbox-document.revoke', (token, { topFrame }) => {
        if (topFrame) documents.take(token);
      });
    },
  };
}
