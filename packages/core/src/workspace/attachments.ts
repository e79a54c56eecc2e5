import {
  avoidReservedName,
  childPathOf,
  parentPathOf,
  schemeOf,
  schemeRelative,
  type FileSettings,
} from '@corvelane/protocol';
import { nameCandidates } from './free-names.ts';

interface AttachmentRule {
  location: FileSettings['attachmentLocation'];
  /** A folder's name or path; what it counts from depends on the location. */
  path: string;
}

/** Where the files attached to a page go. */
export function attachmentFolder(page: string, { location, path }: AttachmentRule): string {
  const folder = path.replaceAll(/^\/+|(?<!\/)\/+$/g, '');
  switch (location) {
    case 'same':
      return parentPathOf(page);
    case 'folder':
      return folder;
    case 'root':
      return '';
    case 'subfolder':
      return childPathOf(parentPathOf(page), folder || 'attachments');
  }
}

const LONGEST_STEM = 80;
const LONGEST_EXTENSION = 12;
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u0008\u000e-\u001f<>:"/\\|?*]|\s+/g;
const EDGES = /^[.\-\s]+|(?<![.\-\s])[.\-\s]+$/g;

/** A name given from outside, in a form that can be created on every system. */
export function safeAttachmentName(given: string): string {
  const name = given.replace(/(?<![.\s])[.\s]+$/, '');
  const dot = name.lastIndexOf('.');
  const split = dot > 0 ? dot : name.length;
  const extension = name.slice(split, split + LONGEST_EXTENSION).toLowerCase();
  const stem = name
    .slice(0, split)
    .replaceAll(FORBIDDEN, '-')
    .replaceAll(EDGES, '')
    .slice(0, LONGEST_STEM)
    // A cut may go through a character.
    .replace(/[\ud800-\udbff]$/, '');
  return avoidReservedName(stem || 'attachment') + extension.replaceAll(FORBIDDEN, '-');
}

/** The name, or the first free variant of it. */
export function uniqueAttachmentName(name: string, taken: (name: string) => boolean): string {
  let candidate = name;
  for (candidate of nameCandidates(name)) if (!taken(candidate)) break;
  return candidate;
}

/** The way from a page to a file, as a link in the page gives it. */
export function relativeLink(page: string, target: string): string {
  const sameTree = schemeOf(page) === schemeOf(target);
  const segments = (path: string): string[] => (sameTree ? schemeRelative(path) : path).split('/').filter(Boolean);
  const from = segments(page).slice(0, -1);
  const to = segments(target);
  const differing = from.findIndex((segment, index) => segment !== to[index]);
  const shared = differing < 0 ? from.length : differing;
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/');
}
