import { readFile, stat } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { contentType } from './content-type.ts';
import type { Answer } from './origin.ts';

/** The build names a file after what it holds, except those that a page asks for by a name of its own. */
const NAMED_BY_CONTENT = /-[\w-]{8}\.(?:js|css|woff2)$/;

/**
 * Answers a file of the built interface. The browser keeps files that are named by their content, and only of those
 * that it need not ask for again also the compiled script, which is most of the work of a start. For all others it asks
 * each time whether they have changed.
 */
export async function uiAnswer(folder: string, path: string, port: number, knownTag?: string): Promise<Answer> {
  const file = uiFile(folder, path);
  const found = file === null ? undefined : await stat(file).catch(() => undefined);
  if (file === null || !found?.isFile()) return { status: 404 };
  const type = await contentType(file);
  const tag = `"${port}-${found.size}-${found.mtimeMs}"`;
  const caching = NAMED_BY_CONTENT.test(file) ? 'max-age=31536000, immutable' : 'no-cache';
  const headers = { 'content-type': type, 'cache-control': caching, etag: tag };
  if (knownTag === tag) return { status: 304, headers };
  const bytes = await readFile(file);
  return { status: 200, headers, body: type.startsWith('text/html') ? openPolicy(bytes.toString(), port) : bytes };
}

function uiFile(folder: string, path: string): string | null {
  const [plain = ''] = path.split('?');
  try {
    const file = join(resolve(folder), decodeURIComponent(plain.endsWith('/') ? `${plain}index.html` : plain));
    return file.startsWith(resolve(folder) + sep) && !file.includes('\0') ? file : null;
  } catch {
    return null;
  }
}

/** Where a page's own policy allows one of the schemes, it also means the hosts that the scheme's addresses become. */
function openPolicy(html: string, port: number): string {
  return html.replace(/<meta\b[^>]*\bcontent-security-policy\b[^>]*>/gi, (policy) =>
    policy.replace(/\b(cvl-(?:asset|attachment|sandbox)):(?!\/)/g, `$& http://*.$1.localhost:${port}`),
  );
}
