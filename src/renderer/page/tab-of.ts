import { classifyFile, nameAt, type TreeNode } from '@corvelane/protocol';
import type { EditorTab } from '../app/panes/panes.ts';
import { documentTitle, fileKindColor, fileKindIcon } from '../ui/format/files.ts';
import { lucideName } from '../ui/icons/icon-name.ts';
import type { TopTab } from '../ui/tabs/tab-order.ts';
import type { ContentKind } from '../parts/files/content-kind.ts';

/** How a pane's tab looks. A plugin's view may bring an icon of its own. */
export function tabOf(
  { path, pinned }: EditorTab,
  kind: ContentKind,
  node: TreeNode | undefined,
  pluginIcon?: string,
): TopTab {
  const name = nameAt(path);
  const tab = { value: path, pinned };
  if (kind === 'directory') return { ...tab, label: name, icon: 'lucideFolder' };

  const type = node?.fileType ?? classifyFile(path);
  const fileKind = type === 'markdown' ? undefined : type;
  const label = documentTitle(path, node?.name ?? name, fileKind);
  const icon = fileKind ? lucideName(fileKindIcon(fileKind)) : 'lucideFileText';
  if (kind === 'plugin') return { ...tab, label, icon: pluginIcon || icon };
  if (kind === 'page' && node?.icon) return { ...tab, label, iconText: node.icon };
  const iconTint = fileKindColor(fileKind);
  return { ...tab, label, icon, ...(iconTint && { iconTint }) };
}
