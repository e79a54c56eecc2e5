import type { TreeNode } from '@corvelane/protocol';

export type ViewMode = 'list' | 'gallery';

const LEAST_IMAGES = 4;
const LEAST_SHARE = 0.6;

/** A folder that holds mostly pictures shows them. */
export function viewModeFor(items: readonly Pick<TreeNode, 'fileType'>[]): ViewMode {
  const images = items.filter(({ fileType }) => fileType === 'image').length;
  return images >= LEAST_IMAGES && images >= items.length * LEAST_SHARE ? 'gallery' : 'list';
}
