import { join } from 'node:path';
import type { Shell, ShellPart } from '../shell.ts';
import { WorkspaceStateStore } from '../workspace-state/store.ts';
import { workspaceStatePart } from '../workspace-state/workspace-state-part.ts';
import { workspacePart } from './workspace-part.ts';

/** The folders of workspaces, and what this device remembers of each, which follows its folder. */
export function workspaceParts(shell: Shell): ShellPart[] {
  const states = new WorkspaceStateStore(join(shell.userData, 'workspace-state'));
  return [workspaceStatePart(shell, states), workspacePart(shell, states)];
}
