import type { FileKind } from '../../ui/format/files.ts';
import { documentTitle } from '../../ui/format/files.ts';

interface Crumb {
  label: string;
  /** Where it leads: a path, or "home". The last one leads nowhere. */
  target?: string;
}

/** The way from the workspace to what is open. */
export function crumbsOf(workspaceName: string, path: string | null, kind?: FileKind): Crumb[] {
  if (path === null) return [{ label: workspaceName }];
  const names = path.split('/');
  const last = names.pop()!;
  return [
    { label: workspaceName, target: 'home' },
    ...names.map((label, index) => ({ label, target: names.slice(0, index + 1).join('/') })),
    { label: documentTitle(path, last, kind) },
  ];
}
