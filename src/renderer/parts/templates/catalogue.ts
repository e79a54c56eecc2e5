import {
  TEMPLATE_CATEGORY_LABELS,
  TemplateCategory,
  type TemplateIndexEntry,
  type TemplateInstallPreview,
} from '@corvelane/protocol/model/plugins/templates';
import { isLucideIcon } from '../../ui/icons/icon-catalog.ts';
import { lucideName } from '../../ui/icons/icon-name.ts';

interface TemplateGroup {
  category: TemplateCategory;
  label: string;
  entries: TemplateIndexEntry[];
}

export const groupByCategory = (entries: readonly TemplateIndexEntry[]): TemplateGroup[] =>
  TemplateCategory.options
    .map((category) => ({
      category,
      label: TEMPLATE_CATEGORY_LABELS[category],
      entries: entries.filter((entry) => entry.category === category),
    }))
    .filter((group) => group.entries.length > 0);

/** The icon that a template names in kebab case, or the one for all templates. */
export function templateIconName(key: string | undefined): string {
  const name = key && lucideName(key);
  return name && isLucideIcon(name) ? name : 'lucideLayoutTemplate';
}

/** How much an install is to write. */
export const plannedWriteCount = ({ writes }: Pick<TemplateInstallPreview, 'writes'>): number =>
  writes.filter(({ outcome }) => outcome !== 'keeps').length;

export const artifactDisplayName = (path: string): string => path.replace(/\.html?$/i, '');

/** Whether a version, as in "1.10.0", came after another. */
export const isNewerVersion = (version: string, than: string): boolean =>
  version.localeCompare(than, 'en', { numeric: true }) > 0;
