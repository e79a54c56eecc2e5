import { createHash, randomUUID } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { getCompileCacheDir, stripTypeScriptTypes } from 'node:module';
import { join } from 'node:path';

/**
 * The JavaScript in a TypeScript source. Node's reader of types takes a third of a second to come up, which a start
 * cannot spare, so its results are kept where Node keeps its own for the modules of this process.
 */
export function withoutTypes(source: string, folder = getCompileCacheDir()): string {
  if (!folder) return strip(source);
  const file = join(folder, `${createHash('sha256').update(source).digest('hex')}.js`);
  try {
    return readFileSync(file, 'utf8');
  } catch {
    const script = strip(source);
    keep(file, script);
    return script;
  }
}

function keep(file: string, script: string): void {
  const unfinished = `${file}.${randomUUID()}`;
  try {
    writeFileSync(unfinished, script, { flush: true });
    renameSync(unfinished, file);
  } catch (error) {
    console.warn(`desktop: a script of the page could not be kept for the next start: ${String(error)}`);
  }
}

/** Node still warns that this function is experimental, though it runs this whole application with it. */
function strip(source: string): string {
  const warn = Object.getOwnPropertyDescriptor(process, 'emitWarning')!;
  process.emitWarning = () => {};
  try {
    return stripTypeScriptTypes(source);
  } finally {
    Object.defineProperty(process, 'emitWarning', warn);
  }
}
