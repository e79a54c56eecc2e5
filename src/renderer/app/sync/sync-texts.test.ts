import { RpcError } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { activityDetailSentence } from './activity.ts';
import { attentionArrivedSentence, attentionChoiceLabel, syncRefusalSentence } from './attention.ts';
import { attentionErrorSentence, cloudOutcomeSentence, cloudRefusalSentence } from './cloud-refusals.ts';
import { runsWhereLabel, syncStatusLabel, syncTrouble } from './sync-status.ts';
import { syncFileProblemSentence, uploadDefinitionsLine, uploadStorageLine, uploadSummarySentence } from './upload.ts';

const settled = {
  workspaceId: 'w',
  paused: false,
  failure: null,
  attention: 0,
  syncing: false,
  pending: 0,
  syncedAt: 'x',
};

test.each([
  [null, false, 'Local'],
  [{ workspaceId: null }, true, 'Local'],
  [{ paused: true }, false, 'Sync paused'],
  [{ failure: 'unreachable' }, false, 'Offline'],
  [{ failure: 'unreachable', attention: 2 }, true, "Can't connect"],
  [{ attention: 2, syncing: true }, true, 'Needs attention'],
  [{ syncedAt: null }, true, 'Syncing'],
  [{ pending: 1 }, true, 'Syncing'],
  [{}, true, 'Synced'],
] as const)('status %j, online %s: %s', (status, online, label) => {
  expect(syncStatusLabel(status && { ...settled, ...status }, online)).toBe(label);
});

test('a refusal says when another account is signed in than the folder was connected with', () => {
  const trouble = (signedIn?: string) => syncTrouble({ failure: 'refused', userId: 'mara' }, signedIn);
  expect(trouble('jonas')).toContain('another account');
  expect(trouble('mara')).toContain('refused the last sync');
  expect(syncTrouble({ failure: null, userId: 'mara' }, 'jonas')).toBeNull();
});

const storage = { maxFileBytes: 1, usedBytes: 3072, workspaceBytes: 2048 };

test.each([
  [cloudRefusalSentence('hold_changed'), 'hold_changed'],
  [cloudRefusalSentence('constructor'), 'constructor'],
  [cloudRefusalSentence('413'), 'It is too large for the cloud.'],
  [cloudOutcomeSentence({ failed: 'signed_out' }), 'Sign in to keep syncing.'],
  [attentionErrorSentence(new RpcError('x', 'file_in_use')), 'The file is still open in another app.'],
  [attentionErrorSentence(new RpcError('x', 'unknown_item')), 'x'],
  [syncRefusalSentence({ reason: 'refused' }), 'Refused'],
  [syncRefusalSentence({ reason: 'refused', code: 'quota_exceeded' }), 'The workspace is out of storage.'],
  [attentionChoiceLabel({ reason: 'refused' }, 'review'), 'review'],
  [attentionArrivedSentence([{ path: 'Notes/Plan.md' }]), 'Plan.md needs attention.'],
  [attentionArrivedSentence([{ path: 'a' }, { path: 'b' }, { path: 'c' }]), '3 items need attention.'],
  [
    activityDetailSentence({ event: 'recovered', detail: 'read_only' }),
    'Kept here because the cloud lets you read this workspace only.',
  ],
  [activityDetailSentence({ event: 'recovered', detail: 'file_in_use' }), 'file_in_use'],
  [activityDetailSentence({ event: 'uploaded', detail: 'moved' }), 'Moved'],
  [activityDetailSentence({ event: 'failed' }), null],
  [
    syncFileProblemSentence({ reason: 'taken_in_workspace', folder: true }),
    'The workspace already has a file with this name.',
  ],
  [uploadSummarySentence({ pages: 3, canvases: 0, files: 1, bytes: 2048 }), '3 pages and 1 file will upload (2 KB).'],
  [
    uploadSummarySentence({ pages: 1, canvases: 2, files: 0, bytes: 0 }),
    '1 page, 2 canvases, and 0 files will upload (0 B).',
  ],
  [uploadDefinitionsLine({ agents: 1, skills: 0, tasks: 2, integrations: 0 }), 'Includes 1 agent and 2 tasks.'],
  [uploadStorageLine({ bytes: 1024, storage }), 'Not enough space: this needs 1 KB and the workspace has 0 B left.'],
  [runsWhereLabel({ kind: 'other_device', deviceName: 'Mill', personName: 'Ada' }), 'Runs on Mill, Ada'],
  [runsWhereLabel({ kind: 'nowhere' }), null],
])('%s', (text, expected) => expect(text).toBe(expected));
