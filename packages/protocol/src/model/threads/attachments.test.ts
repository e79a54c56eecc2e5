/*
 * Pins the edge cases of the pure helpers for attachments: URLs are parsed and built, ids are made
 * from file names, and media types and size limits are looked up by name. No state is shared, so
 * the tests can run in any order.
 */
import { expect, test } from 'vitest';

import { mediaTypeFor } from '../../util/media-type.ts';
import { cvlAssetUrl } from '../paths/asset-urls.ts';
import { attachmentOverMaxBytes, maxBytesFor, projectUploadLimits } from './attachment-limits.ts';
import { cvlAttachmentUrl, newFileId, parseAttachmentUrl, workspacePathOf } from './attachments.ts';

// A trailing slash adds a third, empty part, which is refused. Nothing is decoded, so "%2e%2e"
// fails FILE_ID on its percent signs.
test.each([
  ['cvl-attachment://t-1/F_1.png', { threadId: 't-1', fileId: 'F_1.png' }],
  ['cvl-attachment:/t-1/f.png', null],
  ['CVL-attachment://t-1/f.png', null],
  ['cvl-attachment:///f.png', null],
  ['cvl-attachment://t-1', null],
  ['cvl-attachment://t-1/f.tar.gz', null],
  ['cvl-attachment://t-1/f.png/', null],
  ['cvl-attachment://t-1/f.png?x', null],
  ['cvl-attachment://t-1/%2e%2e', null],
])('%s names %j', (url, parsed) => {
  expect(parseAttachmentUrl(url)).toEqual(parsed);
  if (parsed) expect(cvlAttachmentUrl(parsed.threadId, parsed.fileId)).toBe(url);
});

// Only the text after the last dot counts, and a dot at index 0 starts no extension. "p_n-g é"
// loses all but "png"; the long one is cut to 12 characters, the most that FILE_ID accepts.
test.each([
  ['report.PDF', '.pdf'],
  ['notes.tar.gz', '.gz'],
  ['.env', ''],
  ['README', ''],
  ['odd.p_n-g é', '.png'],
  ['odd.é', ''],
  ['long.abcdefghijklmnop', '.abcdefghijkl'],
])('the id for %s ends in "%s"', (name, extension) => {
  const id = newFileId(name);
  expect(id).toMatch(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}(\.|$)/);
  // A UUID takes 36 characters, so the rest is the dot and the extension.
  expect(id.slice(36)).toBe(extension);
});

// Segments are decoded after the split, so "a%2Fb.png" yields a path with one more segment than
// the URL.
test.each([
  [cvlAssetUrl('team:Agents/a b.png'), 'team:Agents/a b.png'],
  ['cvl-asset://workspace/a%2Fb.png', 'a/b.png'],
  ['cvl-asset://workspace/a%2', null],
  ['cvl-asset://plugin/a.png', null],
])('%s is the path %s', (url, path) => {
  expect(workspacePathOf(url)).toBe(path);
});

test.each([
  ['Board.excalidraw', 'application/json'],
  ['Plan.md', 'text/markdown'],
  ['Photo.JPG', 'image/jpeg'],
  ['Letter.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['png', 'application/octet-stream'],
  ['.png', 'application/octet-stream'],
  ['file.nonsense', 'application/octet-stream'],
])('%s is %s', (name, type) => {
  expect(mediaTypeFor(name)).toBe(type);
});

test('images and PDFs have a lower limit, and refusals name it', () => {
  expect(maxBytesFor('a.txt')).toBe(104_857_600);
  expect(attachmentOverMaxBytes('a.png')).toBe('over the 33554432-byte limit for one attachment');
  expect(projectUploadLimits()).toBe('Attach at most 20 files, 50 MB each.');
});
