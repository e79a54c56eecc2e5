/*
 * Assembles the `ToolContext` that the tools of a turn share: its ids, the folders in reach, bound
 * readers and the sets that record what was seen. Two lookups are awaited on the way. If the
 * thread's runs cannot be read, the whole context fails, whereas a failed look at the project
 * folders has a fallback.
 */
import { folderOfPage, type AgentRun } from '@corvelane/protocol';
import type { ToolContext } from '../../tools/context.ts';
import { normalizedWorkspacePath } from '../../tools/reach/access.ts';
import { KnownTexts } from '../../tools/reach/known-texts.ts';
import { readAttachmentText } from '../attachments/attachment-text.ts';
import type { TurnIdentity } from '../run/run-record.ts';
import type { AgentTurnParams } from '../turn/turn-params.ts';
import type { Switches } from './conversation-choices.ts';

export async function toolContextOf(
  params: AgentTurnParams,
  { threadId, meta }: TurnIdentity,
  run: AgentRun,
  { scopeFolders }: Switches,
): Promise<ToolContext> {
  const { engine, store, persona, project, install, approvedDomains, readUrlFetch } = params;
  return {
    engine,
    persona,
    runId: run.id,
    threadId,
    draftRuns: await draftRunsOf(params, run),
    touchedPages: new Set(),
    sources: new Set(params.sources),
    partialReads: new Set(meta?.partialReads),
    knownTexts: new KnownTexts(meta?.knownTexts),
    seenFolderNotes: new Set(meta?.seenFolderNotes),
    answers: answersOf(params),
    // This and the next reader fix the thread id, so a tool names only the call or the file.
    readResult: (toolCallId) => store.readResult(threadId, toolCallId),
    readAttachmentText: (fileId) => readAttachmentText({ engine, store, threadId }, { fileId }),
    readScope: project ? ['', project.folder] : [''],
    projectFolders: await projectFolders(params),
    ...(scopeFolders && { scopeFolders }),
    ...(project && { project: { id: project.id, folder: project.folder, role: project.role } }),
    ...(install && { install: { ...install, wrote: new Set(install.wrote.map(normalizedWorkspacePath)) } }),
    ...(approvedDomains && { approvedDomains }),
    ...(params.onApproveDomain && { onApproveDomain: (domain: string) => params.onApproveDomain!(domain) }),
    ...(readUrlFetch && { readUrlFetch }),
  };
}

/** The conversation's runs on the same side, whose proposals this one may go on with. */
async function draftRunsOf({ store }: AgentTurnParams, run: AgentRun): Promise<string[]> {
  // Compares yes with yes or no with no, so runs with different `ranOn` values still match as long
  // as neither is 'cloud'.
  const inCloud = ({ ranOn }: AgentRun): boolean => ranOn === 'cloud';
  const runs = await store.readRuns(run.threadId);
  const same = runs.filter((other) => inCloud(other) === inCloud(run)).map(({ id }) => id);
  // The current run is added in case the store does not list it; the set drops the repeat if it
  // does.
  return [...new Set([...same, run.id])];
}

async function projectFolders({ engine, project }: AgentTurnParams): Promise<string[]> {
  try {
    const { pages } = await engine['project.pages']({});
    return pages.flatMap(({ path }) => folderOfPage(path) ?? []);
  } catch (error) {
    console.warn('the folders of projects are not known to this turn', error);
    // Without the list, a turn in a project still knows its own folder.
    return project ? [project.folder] : [];
  }
}

/**
 * Keyed by the tool call's id, or by the decision's own id where that is missing. Decisions
 * without an answer are left out.
 */
const answersOf = ({ approvalDecisions = [] }: AgentTurnParams): Map<string, string> =>
  new Map(approvalDecisions.flatMap(({ id, toolCallId, answer }) => (answer ? [[toolCallId ?? id, answer]] : [])));
