import { textField } from '@corvelane/protocol';
import { readCappedBody } from '../capped-body.ts';
import type { ImportSource } from '../import-source.ts';
import { MAX_DOWNLOAD_BYTES } from './caps.ts';

const USER_AGENT = { 'user-agent': 'corvelane' };

export async function download(address: string): Promise<Uint8Array> {
  // An archive is compressed already, and is wanted as it is.
  const response = await fetch(address, { headers: { ...USER_AGENT, 'accept-encoding': 'identity' } });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`${address} answered ${response.status}.`);
  }
  return readCappedBody(response, MAX_DOWNLOAD_BYTES, () => new Error('That download is over 10 MiB.'));
}

/** Where GitHub serves repositories as archives. */
const GITHUB_ARCHIVES = 'https://codeload.github.com';

/** The address of an archive of the source, or null when it cannot be had as one. */
export async function archiveUrl({
  type,
  url,
  ref,
}: Pick<ImportSource, 'type' | 'url' | 'ref'>): Promise<string | null> {
  switch (type) {
    case 'github': {
      const [owner, repository] = projectPath(url).split('/');
      return owner && repository ? `${GITHUB_ARCHIVES}/${owner}/${repository}/tar.gz/${encoded(ref ?? 'HEAD')}` : null;
    }
    case 'gitlab': {
      // A company's own GitLab has its own projects, whatever stands under the same name on the public one.
      const { origin } = new URL(url);
      const project = projectPath(url);
      const wanted = ref ?? (await defaultBranch(origin, project));
      return `${origin}/${project}/-/archive/${encoded(wanted)}/archive.tar.gz`;
    }
    case 'download':
    case 'well-known':
      return url;
    case 'git':
    case 'local':
      return null;
  }
}

async function defaultBranch(origin: string, project: string): Promise<string> {
  const response = await fetch(`${origin}/api/v4/projects/${encodeURIComponent(project)}`, { headers: USER_AGENT });
  if (!response.ok) {
    await response.body?.cancel();
    return 'main';
  }
  return textField(await response.json(), 'default_branch') ?? 'main';
}

const projectPath = (url: string): string => new URL(url).pathname.slice(1).replace(/\.git$/, '');
const encoded = (ref: string): string => ref.split('/').map(encodeURIComponent).join('/');
