/*
 * Pins how paths, titles and file kinds read: a scheme becomes a name, pages, artifacts and
 * canvases lose their endings, and a PDF keeps its own.
 */
import { documentTitle, fileKindColor, fileKindLabel, pathLabel } from './files.ts';

test('paths and files as a person reads them', () => {
  expect(['team:agents/Writer.md', 'user:skills/x', 'Notes/a.md'].map(pathLabel)).toEqual([
    'Team/agents/Writer.md',
    'Personal/skills/x',
    'Notes/a.md',
  ]);
  expect([
    documentTitle('a/Plan.md', 'Plan.md'),
    documentTitle('Report.HTM', 'Report.HTM', 'html'),
    documentTitle('Map.excalidraw', 'Map.excalidraw', 'canvas'),
    documentTitle('a.pdf', 'a.pdf', 'pdf'),
  ]).toEqual(['Plan', 'Report', 'Map', 'a.pdf']);
  // No kind at all means a page.
  expect([fileKindLabel(), fileKindLabel('html'), fileKindColor('unknown')]).toEqual(['Page', 'Artifact', undefined]);
});
