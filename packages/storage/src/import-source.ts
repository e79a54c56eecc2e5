/*
 * Turns what a person types or pastes into a structured import source. Normalising comes first: it
 * strips command words, moves a skill name into a suffix and rewrites file addresses to folder
 * addresses. Parsing then separates local folders from remote sources, and remote ones go through
 * patterns ordered from specific to general, where the first match decides. Refusals are thrown as
 * errors, which the folder lookup answers with null.
 */
import { isAbsolute, normalize } from 'node:path';

export interface ImportSource {
  type: 'local' | 'download' | 'git' | 'github' | 'gitlab' | 'well-known';
  url: string;
  localPath?: string;
  ref?: string;
  /** The folder inside the repository where the search begins. */
  subpath?: string;
  /** The one skill to take. */
  skillFilter?: string;
}

const GITHUB = 'github.com';
const GITHUB_RAW = 'raw.githubusercontent.com';
const GITHUB_FILE_HOSTS = new Set([GITHUB_RAW, 'codeload.github.com', 'objects.githubusercontent.com']);
const GITLAB = 'gitlab.com';
/**
 * The first group is the "owner/repository" pair, the second an optional skill name.
 */
const SKILLS_DIRECTORY = /^https?:\/\/(?:www\.)?skills\.sh\/([^/]+\/[^/]+)(?:\/([^/]+))?\/?$/;

/** The one text under which a source is known, however it was typed or pasted. */
export function normalizeImportSource(typed: string): string {
  let text = typed.trim().replace(/^(?:npx\s+)?skills\s+add\s+/i, '');
  let skill = '';
  // The flag has to go before the later patterns run, because they are anchored to the end of the
  // text. The value may be quoted, and its quotes are dropped.
  text = text
    .replace(/\s*--skill(?:=|\s+)("[^"]*"|\S+)/, (_flag, value: string) => {
      skill = value.replace(/^"(.*)"$/, '$1');
      return '';
    })
    .trim();
  text = text.replace(SKILLS_DIRECTORY, (_address, repository: string, named?: string) => {
    // A skill given by flag wins over the one named in the address.
    skill ||= named ?? '';
    return repository;
  });
  // The address of a SKILL.md becomes that of its folder:
  // ".../acme/tools/blob/main/skills/tidy/SKILL.md" turns into
  // ".../acme/tools/tree/main/skills/tidy".
  const tree = (_address: string, repository: string, ref: string, folder: string): string =>
    `https://${GITHUB}/${repository}/tree/${ref}/${folder}`;
  text = text
    .replace(/^https?:\/\/github\.com\/([^/]+\/[^/]+)\/blob\/([^/]+)\/(.+)\/SKILL\.md$/, tree)
    .replace(
      /^https?:\/\/raw\.githubusercontent\.com\/([^/]+\/[^/]+)\/(?:refs\/heads\/)?([^/]+)\/(.+)\/SKILL\.md$/,
      tree,
    );
  if (!skill) return text;
  // Right behind an address the skill's name would pass for a part of it.
  return /^(?:https?|gitlab):[^#]*$/.test(text) ? `${text}#@${skill}` : `${text}@${skill}`;
}

/** Reads a normalised source, or says in one sentence why it is none. */
export function parseImportSource(normalized: string): ImportSource {
  const text = normalized.trim();
  if (text.startsWith('local:')) return localSource(text.slice('local:'.length));
  // `isAbsolute` follows the rules of the running platform, so the pattern adds drive letters such
  // as "C:\" everywhere, along with "." and "..".
  if (isAbsolute(text) || /^(?:\.{1,2}$|\.{1,2}\/|[a-z]:[\\/])/i.test(text)) {
    throw new Error('A folder on this machine is a source only as local:/absolute/path.');
  }
  return remoteSource(text);
}

/** The folder of a source on this computer. */
export function localSourceFolder(text: string): string | null {
  // A remote source has no `localPath` and a refused text throws; both end as null.
  try {
    return parseImportSource(normalizeImportSource(text)).localPath ?? null;
  } catch {
    return null;
  }
}

function localSource(rest: string): ImportSource {
  // The last "@" counts as a filter only when no "/" follows it. "/Users/ana/skills@tidy" gives
  // the folder "/Users/ana/skills" and the skill "tidy".
  const at = rest.lastIndexOf('@');
  const filtered = at > 0 && !rest.includes('/', at);
  const path = filtered ? rest.slice(0, at) : rest;
  if (!isAbsolute(path)) throw new Error('A local: source needs an absolute path.');
  const folder = normalize(path);
  return { type: 'local', url: folder, localPath: folder, ...(filtered && { skillFilter: rest.slice(at + 1) }) };
}

interface Fragment {
  ref?: string;
  skillFilter?: string;
}

function remoteSource(whole: string): ImportSource {
  const [text, fragment] = splitFragment(whole);
  const again = /^(github|gitlab):(.*)$/.exec(text);
  if (again) {
    const [, host, rest = ''] = again;
    const kept = fragment.ref === undefined ? '' : whole.slice(text.length);
    // Without its prefix the rest is parsed from the start, so "github:acme/tools#stable" is read
    // just like "acme/tools#stable".
    return remoteSource((host === 'gitlab' ? `https://${GITLAB}/${rest}` : rest) + kept);
  }
  // This must precede the repository pattern, which would also match
  // "github.com/acme/tools/archive/main.zip" and turn the file into a repository.
  if (isDownload(text)) return { type: 'download', url: text };

  // Tried before the plain repository pattern, which would match too and lose branch and folder.
  // The branch is a single segment: "tree/main/skills/tidy" gives "main" and "skills/tidy".
  const tree = /github\.com\/([^/]+)\/([^/]+)\/tree\/([^/]+)(?:\/(.+))?$/.exec(text);
  if (tree) {
    const [, owner = '', name = '', branch = '', folder] = tree;
    // The branch in the path is spread after the fragment, so it wins over a ref behind "#".
    return { ...github(owner, name), ...fragment, ref: branch, ...(folder && { subpath: safeSubpath(folder) }) };
  }
  const repository = /github\.com\/([^/]+)\/([^/]+)/.exec(text);
  if (repository) return { ...github(repository[1]!, repository[2]!), ...fragment };

  // "/-/tree/" is GitLab's own path form, so it identifies a GitLab server on whatever host it
  // runs.
  const project = /^(https?):\/\/([^/]+)\/(.+?)\/-\/tree\/([^/]+)(?:\/(.+))?$/.exec(text);
  if (project) {
    const [, scheme, host, path = '', branch = '', folder] = project;
    const url = `${scheme}://${host}/${path.replace(/\.git$/, '')}.git`;
    return { type: 'gitlab', url, ...fragment, ref: branch, ...(folder && { subpath: safeSubpath(folder) }) };
  }
  const onGitlab = /gitlab\.com\/(.+?)(?:\.git)?\/?$/.exec(text)?.[1];
  // A project needs at least a group and a name. With a single segment the text falls through to
  // the general cases below.
  if (onGitlab?.includes('/')) return { type: 'gitlab', url: `https://${GITLAB}/${onGitlab}.git`, ...fragment };

  const short = /^(?![./])([^/:]+)\/([^/:@]+)(?:@([^/:]+)|\/([^:]+?))?\/?$/.exec(text);
  if (short) {
    const [, owner = '', name = '', skill, folder] = short;
    return {
      ...github(owner, name),
      ...(folder && { subpath: safeSubpath(folder) }),
      ...(skill !== undefined && { skillFilter: skill }),
      ...fragment,
    };
  }
  const host = hostOf(text);
  const known = host === GITHUB || host === GITLAB || host === GITHUB_RAW;
  // An http address on another host counts as a repository only if it ends in ".git". Texts
  // without a host, such as "acme" or an ssh address, are left to git.
  if (host && !known && !text.endsWith('.git')) return { type: 'well-known', url: text };
  return { type: 'git', url: text, ...fragment };
}

/**
 * Dropping ".git" before adding it gives one address for both spellings of a repository.
 */
const github = (owner: string, name: string): Pick<ImportSource, 'type' | 'url'> => ({
  type: 'github',
  url: `https://${GITHUB}/${owner}/${name.replace(/\.git$/, '')}.git`,
});

/** "#ref", "#ref@skill" or "#@skill" behind something that looks like a repository; elsewhere "#" belongs to the address. */
function splitFragment(text: string): [string, Fragment] {
  const at = text.indexOf('#');
  const named = text.slice(at + 1);
  // When "#" is not a fragment, the whole text comes back unchanged, including the "#".
  if (at < 0 || !named || !looksLikeRepository(text.slice(0, at))) return [text, {}];
  const [, ref = '', skill = ''] = /^([^@]*)(?:@(.*))?$/s.exec(named) ?? [];
  return [text.slice(0, at), { ...(ref && { ref: decoded(ref) }), ...(skill && { skillFilter: decoded(skill) }) }];
}

/**
 * Gets the text before "#". The GitHub and GitLab patterns accept a repository or a folder in its
 * tree, so a "#" behind other pages there stays part of the address.
 */
function looksLikeRepository(text: string): boolean {
  if (/^(?:github:|gitlab:|git@)/.test(text)) return true;
  if (text.startsWith('ssh://')) return /\.git(?:$|[/?])/.test(text);
  const host = hostOf(text);
  if (host === GITHUB) return /^https?:\/\/[^/]+\/[^/]+\/[^/]+(?:\/tree\/[^/]+(?:\/.*)?)?\/?$/.test(text);
  if (host === GITLAB) return /^https?:\/\/[^/]+\/.+\/[^/]+(?:\/-\/tree\/[^/]+(?:\/.*)?)?\/?$/.test(text);
  if (host) return /\.git(?:$|[/?])/.test(text);
  return /^(?![./])[^:/]+\/[^:]+$/.test(text);
}

function isDownload(text: string): boolean {
  const host = hostOf(text);
  // Also guards the `new URL` below, which would throw on text that is no address.
  if (!host) return false;
  const { pathname } = new URL(text);
  if (GITHUB_FILE_HOSTS.has(host)) return true;
  if (host === GITHUB)
    return /^\/[^/]+\/[^/]+\/(?:archive|raw|releases\/download|releases\/latest\/download)\//.test(pathname);
  return host === GITLAB && /\/-\/(?:archive|raw)\//.test(pathname);
}

function hostOf(text: string): string | null {
  if (!/^https?:\/\//i.test(text) || !URL.canParse(text)) return null;
  return new URL(text).hostname.toLowerCase();
}

function safeSubpath(subpath: string): string {
  // Backslashes count as separators, and whole segments are compared: "a\..\b" is refused while
  // "a..b" passes. The subpath is returned as written.
  if (!subpath.replaceAll('\\', '/').split('/').includes('..')) return subpath;
  throw new Error(
    `Unsafe subpath: "${subpath}" contains path traversal segments. Subpaths must not contain ".." components.`,
  );
}

function decoded(text: string): string {
  try {
    // A malformed escape such as "%zz" makes this throw; the text is then kept as typed.
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
