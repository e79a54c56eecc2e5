/*
 * Answers read requests on a workspace from three sources: the files on disk, the index, and the
 * documents of pages that are open. The functions share the engine state handed to them and keep
 * nothing between calls. Page reads pass through one gate that refuses missing or huge pages, and
 * the frontmatter functions build on it, so they see unsaved text too. Backlinks and memories
 * start from the index, which spares a walk over the files. The artifact fetch is the odd one out:
 * it goes to the network, after gathering what the settings approve.
 */
import {
  ancestorFolders,
  documentBasename,
  folderPagePath,
  isMachineryPath,
  ownEntry,
  pageBasename,
  TEAM_SCHEME,
  USER_SCHEME,
  type ArtifactFetchInit,
  type ArtifactFetchResult,
  type TreeNamespace,
  type TreeNode,
} from '@corvelane/protocol';
import { MemoryType, type MemoryEntry } from '@corvelane/protocol/model/agents/memory';
import { artifactFetchAuthorizer } from '@corvelane/protocol/model/network/domains';
import {
  MAX_FOLDER_NOTES,
  type BacklinkHit,
  type FolderNotes,
  type PageFrontmatter,
  type PageMeta,
} from '@corvelane/protocol/model/pages/pages';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { pageTags, parsePage, pluginFetch, readFileIfPresent } from '@corvelane/storage';
import { extractBytes, type ExtractedText, extractFile } from '../formats/extract.ts';
import { recoveryTarget } from '../trash/recovery.ts';
import { APP_DIR } from '../workspace/app-folder.ts';
import { isHugePage, refuseHugePage, startOfHugePage } from '../workspace/huge-pages.ts';
import { loadSettings } from '../workspace/settings.ts';
import { applyTreeIcons, buildTree } from '../workspace/tree.ts';
import { fileNotFound } from './refusals.ts';
import type { EngineState } from './state.ts';
import { currentText, isAbsent } from './writing/disk-text.ts';

const ROOTS = { content: '', team: TEAM_SCHEME, user: USER_SCHEME } as const;
const SNIPPET_CHARS = 160;

export async function tree(engine: EngineState, namespace: TreeNamespace = 'content'): Promise<TreeNode[]> {
  // The other folders are small, and agents ask for them again and again.
  const times = namespace === 'content' ? engine.index.knownTimes() : undefined;
  const nodes = await buildTree(engine.files, ROOTS[namespace], times);
  const icons = engine.index.iconsByPath();
  // The icons are set on the nodes in place, so the same array is returned.
  if (icons.size) applyTreeIcons(nodes, icons);
  return nodes;
}

export async function pageMeta(engine: EngineState, path: string): Promise<PageMeta> {
  const text = await engine.files.read(path);
  return metaOf(engine, path, text);
}

/**
 * Tags come from the text handed in, the date from a separate stat, so a file that vanishes after
 * the read still makes this fail.
 */
async function metaOf(engine: EngineState, path: string, text: string): Promise<PageMeta> {
  const { mtimeMs } = await engine.files.stat(path);
  return { path, title: documentBasename(path), tags: pageTags(text), updatedAt: new Date(mtimeMs).toISOString() };
}

/** A page as it is now: with what an open editor holds, not the older file. */
export async function pageRead(engine: EngineState, path: string): Promise<{ meta: PageMeta; markdown: string }> {
  const text = await readOrRefuse(engine, path);
  // An open page's shadow text wins over the file. The `??` matters: a page just emptied in the
  // editor has the text '', which must not fall back to the older file.
  return { meta: await metaOf(engine, path, text), markdown: engine.pages.at.get(path)?.shadow.text() ?? text };
}

/**
 * Existence is checked first, so that a missing page gives the file-not-found code and not a bare
 * disk error.
 */
async function readOrRefuse(engine: EngineState, path: string): Promise<string> {
  if (!(await engine.files.exists(path))) throw fileNotFound(path);
  // A page that is already open skips the size check, so it stays readable however large its file
  // has grown.
  if (!engine.pages.at.has(path)) refuseHugePage(engine.files, path);
  return engine.files.read(path);
}

export async function pageFrontmatter(engine: EngineState, path: string): Promise<{ frontmatter: PageFrontmatter }> {
  return { frontmatter: parsePage((await pageRead(engine, path)).markdown).frontmatter };
}

/**
 * The prefix is compared as plain text: 'Plans/a' matches 'Plans/ab.md' as well as 'Plans/a/b.md',
 * so a caller who means a folder ends it with a slash. The limit counts pages returned, not pages
 * tried.
 */
export async function frontmatterUnder(
  engine: EngineState,
  prefix: string,
  limit = 500,
): Promise<{ pages: { path: string; frontmatter: PageFrontmatter }[] }> {
  const pages = [];
  for (const { path } of await engine.files.listPages()) {
    if (!path.startsWith(prefix)) continue;
    if (pages.length >= limit) break;
    // A page that is refused, or deleted since the listing, is left out instead of failing the
    // whole answer.
    const read = await pageFrontmatter(engine, path).catch(() => null);
    if (read) pages.push({ path, ...read });
  }
  return { pages };
}

/** An agent's memories, from the index alone. */
export function memories(engine: EngineState, folder: string): MemoryEntry[] {
  return engine.index.memoriesUnder(folder).map((row) => {
    // A missing or unknown type does not lose the memory; it is listed as 'project'.
    const type = MemoryType.safeParse(row.memory_type);
    const sources = sourcesOf(row.memory_sources);
    return {
      name: pageBasename(row.path),
      path: row.path,
      description: row.description ?? '',
      type: type.success ? type.data : 'project',
      body: row.body.trim(),
      // The file's own date: an edit in another program leaves the line in the page stale.
      updated: new Date(row.mtime_ms).toISOString().slice(0, 10),
      ...(row.origin_run_id !== null && { originRunId: row.origin_run_id }),
      ...(sources && { sources }),
    };
  });
}

/**
 * A null column or JSON that is no array gives null, and the memory then has no `sources` at all.
 * Entries that are not strings are dropped: '["a", 1]' gives ['a']. An empty array stays an empty
 * array.
 */
function sourcesOf(json: string | null): string[] | null {
  const sources: unknown = json === null ? null : JSON.parse(json);
  return Array.isArray(sources) ? sources.filter((source) => typeof source === 'string') : null;
}

/** What the folders above a path want an agent to know before it writes there, outermost first. */
export function folderAgentNotes(engine: EngineState, path: string): FolderNotes[] {
  if (isMachineryPath(path)) return [];
  // The map keeps the order of the ancestor folders, which puts the answer in order however the
  // index returns its notes, and one query covers all of them.
  const pages = new Map(ancestorFolders(path).map((folder) => [folderPagePath(folder), folder]));
  const notes = engine.index.agentNotesFor([...pages.keys()]);
  return Array.from(pages).flatMap(([page, folder]) => {
    const text = notes.get(page);
    return text === undefined ? [] : [{ folder, notes: cut(text, MAX_FOLDER_NOTES - 1, MAX_FOLDER_NOTES) }];
  });
}

/**
 * The ellipsis comes on top of `kept`. A snippet line of 161 characters becomes 160 and the
 * ellipsis; folder notes keep one character less than their maximum, so that with the ellipsis
 * they still fit it.
 */
const cut = (text: string, kept: number, most = kept): string =>
  text.length > most ? `${text.slice(0, kept)}…` : text;

/** Some pages have thousands of links to them. */
const PAGES_READ_AT_ONCE = 16;

export async function backlinks(engine: EngineState, path: string): Promise<BacklinkHit[]> {
  const links = await engine.index.backlinksOf(path);
  // Keyed by the hit object itself, since pages finish in any order and one page may hold several
  // hits. The answer then follows the order of the index.
  const snippets = new Map<BacklinkHit, string>();
  // Of a huge page only the start is read, so a link further down is listed without a snippet.
  const textOf = async (page: string): Promise<string> =>
    isHugePage(engine.files, page) ? startOfHugePage(engine.files, page) : engine.files.read(page);
  const byPage = Map.groupBy(links, ({ fromPath }) => fromPath);
  await fewAtATime(byPage, PAGES_READ_AT_ONCE, async ([from, hits]) => {
    // A page that cannot be read counts as empty: its links stay in the answer, without snippets.
    const lines = (await textOf(from).catch(() => '')).split('\n');
    for (const hit of hits) {
      // Line numbers count from 1. A number past the end, or a blank line, gives no snippet.
      const line = lines[hit.line - 1]?.trim();
      if (line) snippets.set(hit, cut(line, SNIPPET_CHARS));
    }
  });
  return links.map((hit) => {
    const snippet = snippets.get(hit);
    return snippet === undefined ? hit : { ...hit, snippet };
  });
}

export async function artifactRead(engine: EngineState, path: string): Promise<{ html: string }> {
  if (!(await engine.files.exists(path))) throw new Error(`artifact not found: ${path}`);
  return { html: await currentText(engine, path) };
}

/** The file beside an artifact in which it keeps its state; moves carry it along. */
export const statePathFor = (path: string): string => `${path.replace(/\.html?$/i, '')}.state.json`;

export async function artifactStateRead(engine: EngineState, path: string): Promise<{ state: string }> {
  // An artifact that has saved nothing yet has no state file, and that reads as empty state. Other
  // errors pass through, so that a failing disk is not mistaken for a fresh artifact.
  const state = await engine.files.read(statePathFor(path)).catch((error: unknown) => {
    if (isAbsent(error)) return '';
    throw error;
  });
  return { state };
}

/**
 * What is declared comes with the request. What is approved does not: the fetch looks it up in the
 * settings, by `path` for local addresses.
 */
interface ArtifactFetchRequest extends ArtifactFetchInit {
  path: string;
  url: string;
  declaredDomains: readonly string[];
  declaredLocalAddresses: readonly string[];
}

/** A web request of an artifact: to what it declares and the workspace approves, and nowhere else. */
export async function artifactFetch(engine: EngineState, request: ArtifactFetchRequest): Promise<ArtifactFetchResult> {
  const { ai, artifacts } = await loadSettings(engine.root);
  // Local addresses are approved for each artifact path. While the engine has them switched off,
  // the list is empty whatever the settings hold.
  const approved = engine.localAddresses ? (ownEntry(artifacts.localAddresses, request.path) ?? []) : [];
  const authorize = artifactFetchAuthorizer(request.declaredDomains, ai.approvedDomains, {
    declared: request.declaredLocalAddresses,
    approved,
  });
  const { method, headers, body } = request;
  const answer = await pluginFetch(request.url, { method, headers, body }, authorize);
  // Only these named fields are passed on, so a field added to the fetch's answer does not reach
  // the artifact by itself.
  const { ok, status, statusText, url, bodyText } = answer;
  return { ok, status, statusText, headers: answer.headers, url, bodyText };
}

export async function fileRead(engine: EngineState, path: string): Promise<{ bytes: Uint8Array }> {
  if (!(await engine.files.exists(path))) throw fileNotFound(path);
  return { bytes: await engine.files.readBinary(path) };
}

export async function fileExtract(engine: EngineState, path: string): Promise<ExtractedText> {
  if (path.startsWith(`${APP_DIR}/recovery/`)) {
    // Files set aside for recovery are read straight from their resolved place, not through the
    // engine's files. A path without a target and a target without a file end in the same refusal.
    const aside = recoveryTarget(engine.root, path);
    const bytes = aside && (await readFileIfPresent(aside));
    if (!bytes) throw fileNotFound(path);
    return extractBytes(path, bytes);
  }
  if (!(await engine.files.exists(path))) throw fileNotFound(path);
  return extractFile(engine.files, path);
}
