/*
 * Holds a folder on disk against a workspace in a test cloud, and checks what would be sent,
 * joined or left behind. Some paths agree on both sides, some clash and some exist on one side
 * only. The manifest comes through the workspace client, gets a tiny file size limit, and goes to
 * previewUpload; selectableFolders gets it as it came.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { cloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';
import { FileStore } from '@corvelane/storage';
import { emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { expect, test } from 'vitest';
import { startCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { previewUpload, selectableFolders } from './preview.ts';

test('a folder says what it would send to a workspace, and what it would keep', async () => {
  const cloud = await startCloud();
  const root = mkdtempSync(join(tmpdir(), 'preview-'));
  const write = (path: string, text: string): void => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  // Taken is a file here but a folder on disk, so the two clash in kind although their capitals
  // differ.
  const there = {
    'Data/Plan.md': 'theirs\n',
    'Data/Taken': 'a file',
    'Data/Shared/a.md': 'a\n',
    'Data/Far/b.md': 'b\n',
  };
  const workspace = await cloud.workspace({ content: there });
  for (const path of [
    'Plan.md',
    'Own.md',
    'taken/inside.md',
    'Shared/new.md',
    'Map.excalidraw',
    'full.txt',
    'over.txt',
  ]) {
    write(`Data/${path}`, 'text');
  }
  write('Data/Sketch.excalidraw', serializeCanvas(emptyCanvas()));
  write('Data/full.txt', '12345678');
  write('Data/over.txt', '123456789');
  write('Data/bad:name.md', 'text');
  symlinkSync(root, join(root, 'Data/loop'));
  for (const path of ['Agents/Scout.md', 'Agents/memory/agt_x/facts.md', 'Skills/Sort/SKILL.md', 'Tasks/Weekly.md']) {
    write(`Team/${path}`, 'text');
  }

  const { mara, address } = cloud;
  const manifest = await cloudWorkspaceClient({ api: address, cookie: mara.cookie }).manifest(workspace.id);
  // With a limit of 8 bytes full.txt just fits, and over.txt is one byte too large.
  const storage = { ...manifest.storage, maxFileBytes: 8 };
  const files = new FileStore(root);
  const preview = await previewUpload(files, { ...manifest, storage });
  // The five pages are Own.md, Shared/new.md and those of the agent, the skill and the task. At 4
  // bytes each they make 20, full.txt adds 8, and the canvas accounts for the other 119.
  expect(preview).toEqual({
    pages: 5,
    memories: 0,
    canvases: 1,
    files: 1,
    folders: 4,
    bytes: 147,
    alsoInWorkspace: 1,
    alsoHeld: [
      { path: 'Plan.md', folder: false, suggestion: 'Plan 2.md' },
      { path: 'Shared', folder: true, suggestion: 'Shared 2' },
    ],
    definitions: { agents: 1, skills: 1, tasks: 1, integrations: 0 },
    storage,
    skipped: [
      { path: 'bad:name.md', reason: 'unsafe_name', folder: false, suggestion: expect.stringMatching(/\.md$/) },
      { path: 'loop', reason: 'link', folder: false },
      { path: 'Map.excalidraw', reason: 'unreadable', folder: false },
      { path: 'over.txt', reason: 'too_large', folder: false, size: 9 },
      { path: 'taken', reason: 'taken_in_workspace', folder: true, suggestion: 'taken 2' },
    ],
  });
  // Shared stands on both sides but is listed once.
  expect(await selectableFolders(files, manifest)).toEqual(['Far', 'Shared', 'taken']);
  await cloud.close();
  rmSync(root, { recursive: true });
});
