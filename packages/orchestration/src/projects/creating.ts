/*
 * Turns a folder into a project and gets its coordinator to work. The refusals come first, then
 * the folder and its attachments, then the conversation with its opening prompt, and the project's
 * page as the last write. Page and conversation name each other by id, so both ids are made before
 * either is written. Only then does the project listen for events and its coordinator get woken.
 */
import { personaIsActive } from '@corvelane/agents/personas/assistant';
import { userMessage } from '@corvelane/agents/threads/messages/messages';
import { hiddenStub } from '@corvelane/agents/threads/metas/meta-changes';
import { alreadyProject } from '@corvelane/agents/tools/projects/store';
import {
  type AttachmentUpload,
  folderName,
  isMachineryPath,
  type Project,
  projectAttachmentsDir,
  type ProjectCreateInput,
  PROJECTS_DIR,
  safeFileName,
  withoutTrailingSlash,
} from '@corvelane/protocol';
import { newProjectId } from '@corvelane/protocol/model/work/projects';
import { isHiddenPath } from '@corvelane/storage';
import { listen } from './listening.ts';
import { coordinatorOf, nowOf, type ProjectEngine, type ProjectsState, tellOf } from './state.ts';

const PROJECT_OPENED_PROMPT =
  'This project was just created. Write the definition of done, then start the first thread: one that reads the ' +
  'context and the folder and reports what is there and what to do first.';

/** Makes a project of a folder, new or not, and lets its coordinator begin. */
export async function createProject(
  state: ProjectsState,
  { name, folder: chosen, goal, context, coordinator, on, monthlyCapUsd, stuckThreads, runsOn }: ProjectCreateInput,
  attachments: readonly AttachmentUpload[],
): Promise<Project> {
  const { store, client, engine, person, threads, orchestrator } = state;
  // A project named `Orchard` without a chosen folder lands in `Projects/Orchard`.
  const folder = chosen ? withoutTrailingSlash(chosen) : `${PROJECTS_DIR}/${safeFileName(name)}`;
  if (!folder || isMachineryPath(folder) || isHiddenPath(folder))
    throw new Error('A project needs a folder among your files.');
  if (await store.readByFolder(folder)) throw new Error(alreadyProject(folder));
  const persona = coordinatorOf({ coordinator }, await orchestrator.personas());
  // The last of the refusals. Up to here nothing was written, so a refused request leaves no
  // folder behind.
  if (!personaIsActive(persona)) {
    throw new Error(`${persona.name} is switched off, so it cannot coordinate a project.`);
  }
  if (!(await engine.files.exists(folder))) await client['folder.create']({ path: folder, actor: person });
  // The first thread is to report what is in the folder, so the attachments have to be there
  // before the coordinator is woken.
  await keepAttachments(engine, folder, attachments);

  const threadId = crypto.randomUUID();
  const createdAt = nowOf(state).toISOString();
  const record = { id: newProjectId(), threadId, coordinator, monthlyCapUsd, stuckThreads, createdAt };
  const place = { name: folderName(folder), folder, goal, context: [...context] };
  // The page goes last: from then on it is a project, and lacks nothing.
  await threads.writeMeta({
    ...hiddenStub(threadId, persona.id, createdAt),
    title: place.name,
    projectId: record.id,
    projectRole: 'coordinator',
    ...(runsOn && { runsOn }),
  });
  // This only puts the prompt into the conversation. The turn that answers it begins with the wake
  // at the end.
  await threads.appendMessage(threadId, userMessage(PROJECT_OPENED_PROMPT, { at: createdAt, projectNote: 'created' }));
  const project = await store
    .createProject({ ...record, ...place, status: 'active', ...(on?.length && { on }) }, person)
    .catch(async (error: unknown) => {
      // Without its page there is no project, and the conversation would name an id that nothing
      // has. The folder and its attachments stay.
      await threads.deleteThread(threadId);
      throw error;
    });
  await listen(state, project);
  tellOf(state, project.id);
  await state.scheduler.wake(threadId);
  return project;
}

/** Files from outside get names of their own, whatever stands there. */
export async function keepAttachments(
  engine: ProjectEngine,
  folder: string,
  attachments: readonly AttachmentUpload[],
): Promise<void> {
  for (const { name, bytes } of attachments) {
    // Only what follows the last slash or backslash counts: `a/b/plan.md` and `a\b\plan.md` are
    // both added as `plan.md`.
    await engine.fileAdd(projectAttachmentsDir(folder), name.split(/[/\\]/).at(-1)!, bytes);
  }
}
