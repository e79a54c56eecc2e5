import { expect, test, vi } from 'vitest';
import { workspaceActions } from './workspace-actions.ts';

test('a chosen folder that cannot be a workspace is told', async () => {
  const error = vi.fn<(message: string) => void>();
  const bridge = { pickWorkspaceFolder: async () => '/home/ada/Notes/', switchWorkspace: async () => false };
  await workspaceActions({} as never, bridge as never, { error } as never).switchWorkspace();
  expect(error).toHaveBeenCalledWith(expect.stringContaining('“Notes” cannot be opened'));
});
