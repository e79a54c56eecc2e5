import { safeFileName, type Task } from '@corvelane/protocol';
import { EventSubscription } from '@corvelane/protocol/model/work/events';
import { DEFAULT_SCHEDULE } from '@corvelane/protocol/model/work/schedules';
import { record, z } from '@corvelane/protocol/util/schema';
import { PickedFiles } from '../app/engine/kept-files.ts';
import type { FormFiles } from '../parts/work/attachment-editor.ts';
import { isoToLocal, scheduleFieldsOf, scheduleProblemOf } from './task-schedule.ts';

const paths = z.array(z.string());
const work = {
  name: z.string(),
  /** Empty: nobody, so the person does it. */
  agent: z.string(),
  prompt: z.string(),
  requireReview: z.boolean(),
  files: record({
    attachments: paths,
    attachmentSources: paths,
    uploads: PickedFiles,
  }),
};

export const SubtaskRow = record({
  /** Tells the row from all others for as long as the form is open. */
  key: z.string(),
  /** Absent until it was saved. */
  id: z.string().optional(),
  ...work,
});
export type SubtaskRow = Omit<z.infer<typeof SubtaskRow>, 'files'> & { files: FormFiles };

/** A task as somebody writes it. */
export const TaskForm = record({
  ...work,
  mode: z.enum(['none', 'now', 'at', 'cron']),
  cron: z.string(),
  atLocal: z.string(),
  events: z.array(EventSubscription),
  /** Whether it is to run in the cloud; absent as long as nobody has said so here. */
  cloud: z.boolean().optional(),
  rows: z.array(SubtaskRow),
});
export type TaskForm = Omit<z.infer<typeof TaskForm>, 'files' | 'rows'> & {
  files: FormFiles;
  rows: readonly SubtaskRow[];
};

export const TaskEdits = TaskForm.partial();
export type TaskEdits = Partial<TaskForm>;

const NO_FILES: FormFiles = { attachments: [], attachmentSources: [], uploads: [] };

export const blankStep = (key: string, agent: string): SubtaskRow => ({
  key,
  name: '',
  agent,
  prompt: '',
  requireReview: false,
  files: NO_FILES,
});

export const blankForm = (agent: string): TaskForm => ({
  ...blankStep('', agent),
  mode: 'none',
  cron: DEFAULT_SCHEDULE,
  atLocal: '',
  events: [],
  rows: [],
});

const workOf = ({ name, agent = '', prompt, requireReview, attachments }: Task) => ({
  name,
  agent,
  prompt,
  requireReview,
  files: { ...NO_FILES, attachments },
});

export const formOf = (task: Task, subtasks: readonly Task[]): TaskForm => ({
  ...workOf(task),
  mode: task.schedule ? 'cron' : task.at ? 'at' : 'none',
  cron: task.schedule ?? DEFAULT_SCHEDULE,
  atLocal: isoToLocal(task.at),
  events: task.on ?? [],
  rows: subtasks.map((subtask) => ({ key: subtask.id, id: subtask.id, ...workOf(subtask) })),
});

/** A new task gets steps and files of its own. */
export function formFromTemplate(template: Task, subtasks: readonly Task[]): TaskForm {
  const asSources = <Part extends { files: FormFiles }>(part: Part): Part => ({
    ...part,
    files: { ...NO_FILES, attachmentSources: part.files.attachments },
  });
  const form = asSources(formOf(template, subtasks));
  return { ...form, rows: form.rows.map(({ id, ...row }) => ({ ...asSources(row), key: `template-${id}` })) };
}

function hasUsableName(name: string): boolean {
  try {
    return safeFileName(name.trim()) !== '';
  } catch {
    return false;
  }
}

/** Why it cannot be saved, in one sentence. */
export function problemOf(form: TaskForm): string | null {
  if (!hasUsableName(form.name)) return 'A task needs a name.';
  const problem = scheduleProblemOf(form);
  if (problem) return problem;
  return form.rows.every(({ name }) => name.trim()) ? null : 'Every subtask needs a name.';
}

const draftOfWork = ({ name, agent, prompt, requireReview, files }: Omit<SubtaskRow, 'key'>) => ({
  name: name.trim(),
  ...(agent && { agent }),
  prompt,
  requireReview,
  attachments: [...files.attachments],
  attachmentSources: [...files.attachmentSources],
  uploads: files.uploads,
});

/** As the engine is asked to save it. */
export const draftOf = (form: TaskForm) => ({
  ...draftOfWork(form),
  ...scheduleFieldsOf(form),
  on: form.events,
  subtasks: form.rows.map((row) => ({ ...(row.id && { id: row.id }), ...draftOfWork(row) })),
});

/** Steps that are shown already stay open or closed as they are. */
export function withKeysOf(shown: TaskForm, form: TaskForm): TaskForm {
  const keys = new Map(shown.rows.map(({ id, key }) => [id, key]));
  return { ...form, rows: form.rows.map((row) => ({ ...row, key: keys.get(row.id) ?? row.key })) };
}

/** The form that was sent, its new steps with the ids that they have since it was saved. */
export function withIdsOf(saved: TaskForm, sent: TaskForm): TaskForm {
  const known = new Set(sent.rows.map(({ id }) => id));
  const added = saved.rows.filter(({ id }) => !known.has(id));
  return { ...sent, rows: sent.rows.map((row) => ({ ...row, id: row.id ?? added.shift()?.id })) };
}
