/*
 * Turns a request of the asset or attachment scheme into the answer of a file on disk. The host
 * picks the folder, a rule for that kind of file turns the rest into a path or null, and the path
 * is then read with the asked range. A null path ends as 403, except for template images, where it
 * means 404. Whether a file exists at the path is left to the reading step.
 */
import { join } from 'node:path';
import { PLUGINS_FOLDER, THEMES_FOLDER, appFolder } from '@corvelane/core/workspace/app-folder';
import type { Answer, Ask } from '@corvelane/desktop';
import { fileAnswer } from '@corvelane/desktop/origin/file-answer';
import { pluginPackagePath } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import { pluginPackageRelativePath } from '@corvelane/protocol/model/plugins/plugin-ids';
import { isSafeFileName } from '@corvelane/protocol/util/names';
import { attachmentDiskPath, workspaceFileTarget } from '../files/workspace-file.ts';
import type { Shell } from '../shell.ts';
import { templateImageFile } from './template-image.ts';

type Place = Pick<Shell, 'workspace' | 'personalRoot' | 'userData' | 'endpoints'>;

const FORBIDDEN: Answer = { status: 403, body: 'forbidden' };
const NO_WORKSPACE: Answer = { status: 404, body: 'no workspace' };
const NOT_FOUND: Answer = { status: 404, body: 'not found' };

/** Files for the pages of the window: of the workspace, of its plugins and themes, and images of templates. */
export async function assetAnswer(place: Place, { host, path, range }: Ask): Promise<Answer> {
  const name = decodedPath(path);
  if (name === null) return FORBIDDEN;
  // This comes before the check for a workspace, because the images lie in the application's own
  // data and are wanted when no workspace is open.
  if (host === 'template-image') {
    const images = { folder: join(place.userData, 'templates/images'), api: place.endpoints.api };
    const file = await templateImageFile(images, name);
    return file ? readable(file, range) : NOT_FOUND;
  }
  const root = place.workspace.path;
  if (!root) return NO_WORKSPACE;
  const file = assetFile(place, root, host, name);
  return file ? readable(file, range) : FORBIDDEN;
}

export async function attachmentAnswer(place: Place, { host, path, range }: Ask): Promise<Answer> {
  if (!place.workspace.path) return NO_WORKSPACE;
  // The path is passed on with its escapes, unlike in the asset answer, so decoding and checking
  // are both left to this call.
  const file = attachmentDiskPath(place, `cvl-attachment://${host}${path}`);
  return file ? readable(file, range) : FORBIDDEN;
}

function assetFile(place: Place, root: string, host: string, name: string): string | null {
  if (host === 'plugin') return packageFile(appFolder(root, PLUGINS_FOLDER), name, pluginPackagePath);
  if (host === 'theme') return packageFile(appFolder(root, THEMES_FOLDER), name, themePath);
  return workspaceFileTarget(place, name);
}

/** A file inside one package of a folder of packages. The rule lets no path out of its package. */
function packageFile(
  folder: string,
  path: string,
  rule: (name: string, inner: string) => string | null,
): string | null {
  // Splits "my-plugin/assets/icon.svg" into "my-plugin" and "assets/icon.svg". The text is already
  // decoded, so the package name can be ".." and the rule has to check both parts. A name without
  // a slash means no file and gives null.
  const end = path.indexOf('/');
  const inside = end === -1 ? null : rule(path.slice(0, end), path.slice(end + 1));
  return inside && join(folder, inside);
}

function themePath(theme: string, declared: string): string | null {
  const path = pluginPackageRelativePath(declared);
  return path !== null && isSafeFileName(theme) ? `${theme}/${path}` : null;
}

/** Pages read these files from another origin than their own. */
const READABLE = { 'access-control-allow-origin': '*', 'access-control-expose-headers': 'content-range' };

async function readable(file: string, range: string | undefined): Promise<Answer> {
  const answer = await fileAnswer(file, range);
  return { ...answer, headers: { ...answer.headers, ...READABLE } };
}

function decodedPath(path: string): string | null {
  try {
    // The query goes before decoding, so an escaped question mark stays in the name. Leading
    // slashes go after it, so escaped ones are dropped as well.
    return decodeURIComponent(path.replace(/\?.*$/s, '')).replace(/^\/+/, '');
  } catch {
    return null; // a broken escape
  }
}
