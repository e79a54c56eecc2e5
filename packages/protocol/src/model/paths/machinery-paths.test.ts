/*
 * Checks how a path alone tells what a file is: an agent, memory, a task, part of a skill, a
 * folder's own page, a kind of file or an owned attachment. Several rows pair a path with a near
 * miss, so that a looser prefix or letter-case test would fail.
 */
import { expect, test } from 'vitest';
import { cvlAssetUrl, cvlPluginAssetUrl } from './asset-urls.ts';
import { classifyFile } from './file-kinds.ts';
import { carriedFolderPagePath, folderName, folderOfPage } from './folder-pages.ts';
import {
  isAgentPath,
  isMemoryPath,
  isProjectMachineryPath,
  isTaskPath,
  memoryFolderOf,
  skillBundleKey,
  skillBundleOf,
  skillFolderKey,
} from './machinery-paths.ts';
import { isOwnedTaskAttachment, taskAttachmentName, taskAttachmentOriginalName } from '../work/owned-attachments.ts';

test('tells agents, their memory and tasks apart', () => {
  expect(isAgentPath('team:Agents/Scout.md')).toBe(true);
  // Memory lies below the agents folder, so only pages directly in that folder may count as
  // agents.
  expect(isAgentPath('team:Agents/memory/agt_x/facts.md')).toBe(false);
  expect(isMemoryPath(`${memoryFolderOf('agt_x')}/facts.md`)).toBe(true);
  // With a cloud workspace the folder is "user:Agents/memory/cloud/agt_x", under the personal root
  // instead of the team's.
  expect(isMemoryPath(`${memoryFolderOf('agt_x', 'cloud')}/facts.md`)).toBe(true);
  expect(isTaskPath('team:Tasks/Weekly/Report.md')).toBe(true);
  // The trailing slash must be dropped before the folder's name is read, or the name would be
  // empty.
  expect(isProjectMachineryPath('Projects/Move/Move.md', 'Projects/Move/')).toBe(true);
});

// The definition is only the SKILL.md at the top of the skill's folder; one under scripts merely
// belongs to the bundle. Without a scheme, "Skills/brief" is ordinary content.
test.each([
  ['team:Skills/brief', { folder: 'brief', bundle: 'brief', definition: undefined }],
  ['team:Skills/brief/SKILL.md', { folder: undefined, bundle: 'brief', definition: 'brief' }],
  ['user:Skills/brief/scripts/SKILL.md', { folder: undefined, bundle: 'brief', definition: undefined }],
  ['team:Skills/', { folder: undefined, bundle: undefined, definition: undefined }],
  ['Skills/brief', { folder: undefined, bundle: undefined, definition: undefined }],
])('the skill of %s', (path, expected) => {
  expect({
    folder: skillFolderKey(path),
    bundle: skillBundleOf(path)?.key,
    definition: skillBundleKey(path),
  }).toEqual(expected);
});

test('finds the folder that a page speaks for', () => {
  expect(folderOfPage('Notes/Travel/Travel.md')).toBe('Notes/Travel');
  expect(folderOfPage('Notes/Travel/travel.md')).toBeUndefined();
  expect(folderOfPage('Travel.md')).toBeUndefined();
  expect(folderName('team:')).toBe('');
  // The page still carries the old name "Trips" although its folder is now called "Voyages".
  expect(carriedFolderPagePath('Trips', 'Archive/Voyages')).toBe('Archive/Voyages/Trips.md');
});

// A dot at the start of a name begins no extension, so ".env" is unknown while "notes.env" is
// text. "a.constructor" would find an inherited member if the table were a plain object instead of
// a Map.
test.each([
  ['a/Plan.md', 'markdown'],
  ['Plan.MD', 'text'],
  ['board.excalidraw', 'canvas'],
  ['Photo.JPG', 'image'],
  ['notes.env', 'text'],
  ['.env', 'unknown'],
  ['archive.tar.gz', 'unknown'],
  ['README', 'unknown'],
  ['page.HTM', 'html'],
  ['a.constructor', 'unknown'],
])('%s is of the kind %s', (path, kind) => {
  expect(classifyFile(path)).toBe(kind);
});

test('an attachment carries its owner and gives its own name back', () => {
  expect(taskAttachmentName('tsk_ab12', 'C:\\Users\\me\\report.pdf')).toBe('tsk_ab12-report.pdf');
  expect(taskAttachmentOriginalName('Data/x/prj_9z-report.pdf')).toBe('report.pdf');
  // The path contains "tsk_ab12" as the beginning of a longer id, which must not make that task
  // the owner.
  expect(isOwnedTaskAttachment('tsk_ab12', 'x/tsk_ab123-r.pdf')).toBe(false);
});

test('asset addresses escape each segment and keep the slashes', () => {
  // The scheme's colon is escaped too, since it is part of the first segment.
  expect(cvlAssetUrl('team:Agents/a b.png')).toBe('cvl-asset://workspace/team%3AAgents/a%20b.png');
  expect(cvlPluginAssetUrl('charts', 'icons/chart one.svg')).toBe('cvl-asset://plugin/charts/icons/chart%20one.svg');
});
