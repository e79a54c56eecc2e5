import type { Bridge } from '../bridge.ts';
import type { Toasts } from '../engine/toasts.ts';

/** Starts the application again on a folder. False where that cannot be, of which the person is told. */
export async function switchWorkspace(
  bridge: Pick<Bridge, 'switchWorkspace'>,
  toast: Toasts,
  path: string,
): Promise<boolean> {
  const isSwitching = await bridge.switchWorkspace(path);
  const name = path.split(/[\\/]/).findLast(Boolean) ?? path;
  if (!isSwitching) toast.error(`“${name}” cannot be opened: the folder is gone, or it cannot be a workspace.`);
  return isSwitching;
}
