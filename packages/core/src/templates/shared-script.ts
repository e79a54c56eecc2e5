/*
 * Answers the first objection to how an artifact's HTML writes, or undefined when there is none.
 * The marker counts the copies of the shared script, the whole block shows that a copy is exact,
 * and the text before that block shows whether an inline script would run earlier.
 */
import {
  ARTIFACT_SCRIPT_BLOCK,
  ARTIFACT_SCRIPT_MARKER,
  ARTIFACT_SCRIPT_VERSION,
} from '@corvelane/protocol/util/artifact-script/block';

const OPENING_SCRIPT = /<script\b((?:"[^"]*"|'[^']*'|[^'">])*)>/gi;
const HAS_SOURCE = /(?:^|\s)src\s*=/i;

/** An artifact may write only through the shared script, which it carries whole and first, or not at all. */
export function sharedScriptReason(path: string, html: string): string | undefined {
  const copies = html.split(ARTIFACT_SCRIPT_MARKER).length - 1;
  const at = html.indexOf(ARTIFACT_SCRIPT_BLOCK);
  if (copies > 1 || (copies === 1 && at < 0)) {
    return `${path} carries a copy of the shared artifact script that differs from version ${ARTIFACT_SCRIPT_VERSION}; run tools/generate-artifact-script.`;
  }
  if (copies === 1 && !runsFirst(html.slice(0, at))) {
    return `${path} carries the shared artifact script where it does not run first; put it before the artifact's own script.`;
  }
  if (/\bcvl\s*\.\s*write\b/.test(html.replace(ARTIFACT_SCRIPT_BLOCK, ''))) {
    return `${path} calls cvl.write in its own script; write through the shared artifact script.`;
  }
  return undefined;
}

function runsFirst(before: string): boolean {
  // A comment still open here would swallow the block: `<!--` at 10 and no `-->` compares 10 with
  // -1. With neither present, -1 is not above -1.
  if (before.lastIndexOf('<!--') > before.lastIndexOf('-->')) return false;
  return Array.from(before.matchAll(OPENING_SCRIPT)).every(([, attributes = '']) => HAS_SOURCE.test(attributes));
}
