// The script that boards carry in their own HTML text, made from the modules beside this file. It runs in the frame of
// an artifact, not here, and every copy of it must be this exact text. For Node only: import it by file.
import { readFileSync } from 'node:fs';
import { BRIDGE_LIMITS } from '../../model/pages/artifacts.ts';

export const ARTIFACT_SCRIPT_VERSION = 1;
export const ARTIFACT_SCRIPT_MARKER = '/* Corvelane shared artifact script';

const MODULES = [
  'page-lines',
  'frontmatter',
  'sections',
  'file-names',
  'bridge',
  'stop',
  'page-tools',
  'steps',
  'board-state',
  'controls',
  'helper',
];

/** In the block all modules share one function, so their imports and exports fall away. */
const moduleBody = (name: string): string =>
  readFileSync(new URL(`${name}.js`, import.meta.url), 'utf8')
    .replaceAll('\r\n', '\n')
    .replace(/^import [^;]*;\n/gm, '')
    .replace(/^export /gm, '')
    .trim();

const { firstReads, laterReads, listPages } = BRIDGE_LIMITS;
const pace = JSON.stringify({ firstReads, laterReads, windowMs: 60_000, listPages });

const script = `${ARTIFACT_SCRIPT_MARKER}, version ${ARTIFACT_SCRIPT_VERSION}. Carry it unchanged, before the board's own script. */
(() => {
'use strict';

const PACE = ${pace};

${MODULES.map(moduleBody).join('\n\n')}
})();`;

export const ARTIFACT_SCRIPT_BLOCK = `<script>\n${script}\n</script>`;
