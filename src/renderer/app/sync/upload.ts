import type { SkippedItem, UploadPreview } from '@corvelane/protocol';
import { formatBytes } from '@corvelane/protocol/util/amounts';
import { counted, listed } from '../../ui/format/counted.ts';

const PROBLEMS: Readonly<Record<Exclude<SkippedItem['reason'], 'taken_in_workspace'>, string>> = {
  too_large: 'Too large to sync.',
  unsafe_name: "This name can't sync to other devices.",
  name_clash: 'Another item here has the same name apart from capital letters.',
  unreadable: "This canvas can't be read, so it stays on this device.",
  link: "Links to other places on your disk don't sync.",
};

/** Why something stays on this device. */
export function syncFileProblemSentence({ reason, folder }: Pick<SkippedItem, 'reason' | 'folder'>): string {
  if (reason !== 'taken_in_workspace') return PROBLEMS[reason];
  return `The workspace already has a ${folder ? 'file' : 'folder'} with this name.`;
}

export function uploadSummarySentence({
  pages,
  canvases,
  files,
  bytes,
}: Pick<UploadPreview, 'pages' | 'canvases' | 'files' | 'bytes'>): string {
  if (pages + canvases + files === 0) return 'Nothing to upload.';
  const parts = [counted(pages, 'page'), canvases && counted(canvases, 'canvas', 'canvases'), counted(files, 'file')];
  return `${listed(parts.filter((part) => part !== 0))} will upload (${formatBytes(bytes)}).`;
}

export function uploadDefinitionsLine(definitions: UploadPreview['definitions']): string | null {
  const { agents, skills, tasks, integrations } = definitions;
  const counts = { agent: agents, skill: skills, task: tasks, integration: integrations };
  const parts = Object.entries(counts).filter(([, count]) => count > 0);
  return parts.length ? `Includes ${listed(parts.map(([name, count]) => counted(count, name)))}.` : null;
}

export const alsoInWorkspaceLine = (count: number): string =>
  `${count === 1 ? '1 item is' : `${count} items are`} also in this workspace. Where they differ, you'll choose which to keep.`;

type Space = Pick<UploadPreview, 'bytes' | 'storage'>;
export const uploadFits = ({ bytes, storage }: Space): boolean => storage.usedBytes + bytes <= storage.workspaceBytes;

export function uploadStorageLine(preview: Space): string {
  const { bytes, storage } = preview;
  const { usedBytes, workspaceBytes } = storage;
  if (uploadFits(preview)) return `Uses ${formatBytes(usedBytes + bytes)} of ${formatBytes(workspaceBytes)}.`;
  const left = formatBytes(Math.max(0, workspaceBytes - usedBytes));
  return `Not enough space: this needs ${formatBytes(bytes)} and the workspace has ${left} left.`;
}
