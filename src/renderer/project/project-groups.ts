import {
  classifyFile,
  folderName,
  type ProjectFile,
  type ProjectThread,
  type ProjectThreadState,
} from '@corvelane/protocol';
import { compareNames } from '@corvelane/protocol/util/compare-names';
import { documentTitle, fileKindColor, type FileKind, nodeIcon } from '../ui/format/files.ts';

interface ThreadGroup {
  id: string;
  label: string;
  empty: string;
  states: readonly ProjectThreadState[];
}

/** What was stopped or went wrong goes on only at the person's word. */
const THREAD_GROUPS: readonly ThreadGroup[] = [
  { id: 'waiting', label: 'Waiting for you', empty: 'Nothing needs you.', states: ['waiting', 'stopped', 'failed'] },
  { id: 'working', label: 'Working', empty: 'Nothing is running.', states: ['working'] },
  { id: 'done', label: 'Done', empty: 'Nothing finished yet.', states: ['done'] },
];

export const projectThreadGroups = (threads: readonly ProjectThread[]) =>
  THREAD_GROUPS.map((group) => ({ ...group, threads: threads.filter(({ state }) => group.states.includes(state)) }));

const FILE_GROUPS = [
  { id: 'files', label: '' },
  { id: 'notes', label: 'Notes' },
  { id: 'attachments', label: 'Attachments' },
] as const;

/** Those that lie in the project's own subfolders by themselves. */
export const projectFileGroups = (files: readonly ProjectFile[]) =>
  FILE_GROUPS.map((group) => ({
    ...group,
    files: files.filter((file) => file.group === group.id).toSorted((a, b) => compareNames(a.path, b.path)),
  }));

/** Undefined for a page, and for a file that is nothing in particular. */
export function projectFileKind(path: string): FileKind | undefined {
  const kind = classifyFile(path);
  return kind === 'markdown' || kind === 'unknown' ? undefined : kind;
}

/** A file as it is shown wherever a project names it. */
export function projectFileFace(path: string) {
  const fileType = projectFileKind(path);
  return {
    title: documentTitle(path, folderName(path), fileType),
    icon: nodeIcon({ kind: fileType ? 'file' : 'page', fileType }),
    color: fileKindColor(fileType),
  };
}
