/*
 * Defines the form of a project as text fields and converts it both ways: `formOf` fills it from a
 * stored project, `settingsOf` turns it back into settings with real numbers. The check for
 * problems runs on those converted numbers, so what is judged is what would be sent. Numbers stay
 * strings in the form, which lets a half-typed or empty field exist without being changed under
 * the cursor.
 */
import {
  FilePath,
  isMachineryPath,
  isSafeFileName,
  type Project,
  type ProjectSettings,
  PROJECTS_DIR,
  safeFileName,
} from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { EventSubscription } from '@corvelane/protocol/model/work/events';
import { PROJECT_DEFAULTS } from '@corvelane/protocol/model/work/projects';
import { record, z } from '@corvelane/protocol/util/schema';
import { PickedFiles } from '../../app/engine/kept-files.ts';

/** A project as somebody writes it. */
export const ProjectForm = record({
  name: z.string(),
  goal: z.string(),
  /** Paths of the workspace. */
  context: z.array(z.string()),
  uploads: PickedFiles,
  /** Empty: a new one, named after the project. */
  folder: z.string(),
  coordinator: z.string(),
  /** Numbers as they were typed. */
  monthlyCap: z.string(),
  stuck: z.string(),
  on: z.array(EventSubscription),
});
export type ProjectForm = z.infer<typeof ProjectForm>;

export const BLANK_FORM: ProjectForm = {
  name: '',
  goal: '',
  context: [],
  uploads: [],
  folder: '',
  coordinator: ASSISTANT_ID,
  monthlyCap: String(PROJECT_DEFAULTS.monthlyCapUsd),
  stuck: String(PROJECT_DEFAULTS.stuckThreads),
  on: [],
};

/**
 * Uploads and folder keep their blank values, since they matter only when a project is created. A
 * missing coordinator becomes the assistant and missing events an empty list.
 */
export const formOf = ({
  name,
  goal,
  context,
  coordinator,
  monthlyCapUsd,
  stuckThreads,
  on,
}: Project): ProjectForm => ({
  ...BLANK_FORM,
  name,
  goal,
  context,
  coordinator: coordinator ?? ASSISTANT_ID,
  monthlyCap: String(monthlyCapUsd),
  stuck: String(stuckThreads),
  on: on ?? [],
});

/**
 * `Number` makes 0 of an empty string and NaN of words, so call `projectFormProblem` before
 * sending the result.
 */
export const settingsOf = ({ goal, context, coordinator, monthlyCap, stuck, on }: ProjectForm): ProjectSettings => ({
  goal,
  context,
  coordinator,
  monthlyCapUsd: Number(monthlyCap),
  stuckThreads: Number(stuck),
  on,
});

export const projectNameProblem = (name: string): string | null =>
  isSafeFileName(name.trim()) ? null : 'A project name must be usable as a folder name.';

/** Why it cannot be saved, in one sentence. The name of a project that is there already is that of its folder. */
export function projectFormProblem(form: ProjectForm, creating: boolean): string | null {
  // The first problem found wins, in the order name, folder, coordinator, cap, stall guard.
  const { monthlyCapUsd, stuckThreads } = settingsOf(form);
  if (creating && !form.name.trim()) return 'A project needs a name.';
  const problem = creating ? projectNameProblem(form.name) : null;
  if (problem) return problem;
  // An empty folder passes, as it stands for a new one.
  if (creating && form.folder.trim() && !isFolderForProjects(form.folder.trim())) {
    return 'A project needs a folder among your files.';
  }
  if (!form.coordinator) return 'Pick a coordinator.';
  // Written as a positive test so that NaN fails too: "" gives 0 and "abc" gives NaN, and both are
  // refused, while "0.5" passes.
  if (!(monthlyCapUsd > 0 && monthlyCapUsd < Infinity)) return 'The monthly cap must be above zero.';
  if (Number.isInteger(stuckThreads) && stuckThreads >= 1) return null;
  return 'The stall guard is a whole number of threads, at least 1.';
}

const isFolderForProjects = (folder: string): boolean => FilePath.safeParse(folder).success && !isMachineryPath(folder);

/** Where the files of a project go that is given no folder. */
export function defaultFolder(name: string): string {
  // A name that `safeFileName` throws on, perhaps one still being typed, yields only the parent
  // folder.
  try {
    return `${PROJECTS_DIR}/${safeFileName(name.trim())}`;
  } catch {
    return `${PROJECTS_DIR}/`;
  }
}
