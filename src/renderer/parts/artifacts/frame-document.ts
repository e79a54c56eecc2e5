import { SANDBOX_DOCUMENT_CSP } from '@corvelane/protocol/model/pages/artifacts';
import { frameScript, type FrameView } from './frame-script.ts';

/** What a frame gets of the workspace: nothing, what an artifact may reach, or what a plugin's view may. */
export type FrameBridge = 'none' | 'artifact' | FrameView;

/** The window hands the frame its port with this message. */
export const PORT_MESSAGE = 'cvl:port:1';
const PORT_PATIENCE_MS = 10_000;

const POLICY = `<head><meta http-equiv="Content-Security-Policy" content="${SANDBOX_DOCUMENT_CSP}"></head>`;

/** The document that a sandboxed frame shows. Its own scripts run after the bridge's. */
export function frameDocument(html: string, bridge: FrameBridge): string {
  return POLICY + (bridge === 'none' ? '' : bridgeScript(bridge === 'artifact' ? null : bridge)) + html;
}

function bridgeScript(view: FrameView | null): string {
  const values = [PORT_MESSAGE, PORT_PATIENCE_MS, view].map((value) =>
    JSON.stringify(value).replaceAll('<', '\\u003c'),
  );
  return `<script>(${String(frameScript)})(${values.join(', ')})</script>`;
}
