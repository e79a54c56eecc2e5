/*
 * Pins the edges of protocol schemas and helpers that share no state, from document text to
 * registrations. Each test builds its own input and runs it through a guard, a parser or a codec.
 * The last three use `firstIssueSentence`, which gives undefined for input that passes, so they
 * check the wording as well as the verdict.
 */
import { expect, test } from 'vitest';
import { CanvasCollabMessage } from '../model/canvas/canvas-collab.ts';
import { ApproveRegistrationRequest } from '../model/cloud/cloud-registrations.ts';
import { pausedByPerson } from '../model/cloud/registration-pauses.ts';
import { relayDocumentName, RelayDocument } from '../model/cloud/relay-documents.ts';
import { firstIssueSentence } from '../util/problem.ts';
import { record } from '../util/schema.ts';
import { isCanvasChannelMessage } from './canvas-channel.ts';
import {
  decodeDocText,
  encodeDocText,
  isReopenConflict,
  reopenConflictDetail,
  REOPEN_CONFLICT,
} from './doc-channel.ts';
import { RpcError } from './rpc-error.ts';
import { occurrenceId, ProjectAttachmentFields, TaskAttachmentFields } from './shared-fields.ts';

const WORKSPACE = '6f0ad1c8-1f5c-4a53-9f0e-2f1d1c0b7a11';
const RESOURCE = '01980c5e-7a3b-7c4d-8e5f-6a7b8c9d0e1f';

test("a document's text survives the port, byte order mark and all", () => {
  for (const text of ['Grüße 👋', '\uFEFFfrom elsewhere', '']) expect(decodeDocText(encodeDocText(text))).toBe(text);
});

// A detail of `{ onDisk: null }` is an answer, while a detail of null means that none could be
// read. Bad or absent data, as in rows three and four, still counts as a conflict. The fifth row
// has the right code but is no `Error`, so it is not one.
test.each([
  [new RpcError('gone', REOPEN_CONFLICT, { onDisk: null }), true, { onDisk: null }],
  [new RpcError('changed', REOPEN_CONFLICT, { onDisk: 'text' }), true, { onDisk: 'text' }],
  [new RpcError('changed', REOPEN_CONFLICT, { onDisk: 7 }), true, null],
  [new RpcError('changed', REOPEN_CONFLICT), true, null],
  [{ code: REOPEN_CONFLICT, data: { onDisk: null } }, false, null],
  [new RpcError('other'), false, null],
])('%# reads what a refused reopening says', (error, conflict, detail) => {
  expect(isReopenConflict(error)).toBe(conflict);
  expect(reopenConflictDetail(error)).toEqual(detail);
});

test('canvas messages are told apart from the other traffic and checked by kind', () => {
  expect(isCanvasChannelMessage({ channel: 'canvas', id: 'c', subtype: 'UPDATE', payload: {} })).toBe(true);
  expect(isCanvasChannelMessage({ channel: 'doc', id: 'c', subtype: 'UPDATE', payload: {} })).toBe(false);
  expect(isCanvasChannelMessage({ channel: 'canvas', id: 'c', payload: {} })).toBe(false);
  const idle = { subtype: 'IDLE_STATUS', payload: { clientId: '1', username: 'Ada', userState: 'away' } };
  expect(CanvasCollabMessage.parse(idle)).toEqual(idle);
  // Plain objects inherit a `constructor` key, so a lookup by subtype must not take it for a known
  // kind.
  expect(CanvasCollabMessage.safeParse({ ...idle, subtype: 'constructor' }).success).toBe(false);
});

test('a relay document is named by workspace, resource and generation', () => {
  const document = RelayDocument.parse({ workspaceId: WORKSPACE, resourceId: RESOURCE, epoch: 3 });
  expect(relayDocumentName(document)).toBe(`${WORKSPACE}/${RESOURCE}/3`);
});

test('projects limit what is uploaded with them', () => {
  const request = record(ProjectAttachmentFields);
  const upload = (size: number) => ({ name: 'a.png', bytes: new Uint8Array(size) });
  const limits = /attach at most 20 files, 50 MB each\.$/;
  expect(request.parse({})).toEqual({ attachmentSources: [], uploads: [] });
  // 21 files of one byte each, so the count alone breaks the limit.
  expect(firstIssueSentence(request, { uploads: Array.from({ length: 21 }, () => upload(1)) })).toMatch(limits);
  expect(firstIssueSentence(request, { uploads: [upload(52_428_801)] })).toMatch(limits);
  // 50 × 1024 × 1024 is 52,428,800 bytes, and a file of exactly that size still passes; one byte
  // more does not.
  expect(firstIssueSentence(request, { uploads: [upload(52_428_800)] })).toBeUndefined();
  // The size that a project refuses passes for a task.
  expect(firstIssueSentence(record(TaskAttachmentFields), { uploads: [upload(52_428_801)] })).toBeUndefined();
});

test('an occurrence id cannot lead anywhere', () => {
  // `a/b` and `a.b` hold one sign each, which shows that a slash and a dot are refused separately.
  for (const id of ['../x', 'a/b', 'a.b'])
    expect(firstIssueSentence(occurrenceId, id)).toBe('must not look like a path');
  expect(firstIssueSentence(occurrenceId, 'occ_1')).toBeUndefined();
});

test("work that runs on the person's own key names the provider, and no other does", () => {
  const request = {
    version: 1,
    commandId: RESOURCE,
    kind: 'task',
    resourceId: RESOURCE,
    subjectId: 'tsk_1',
    timezone: 'Europe/Oslo',
    scope: null,
    connectorIds: [],
    assistantTrusted: false,
  };
  // Lays the fields over a request that is otherwise complete, so only funding and provider can
  // cause the problem.
  const problem = (fields: object) => firstIssueSentence(ApproveRegistrationRequest, { ...request, ...fields });
  const sentence = 'a BYOK registration names its provider, and only a BYOK one does';
  expect(problem({ funding: 'byok' })).toBe(sentence);
  expect(problem({ funding: 'corvelane', provider: 'openai' })).toBe(sentence);
  expect(problem({ funding: 'byok', provider: 'openai' })).toBeUndefined();
  expect(problem({ funding: 'corvelane' })).toBeUndefined();
  // Being paused is not enough: the reason must be the person.
  expect(pausedByPerson({ status: 'paused', pauseReason: 'key_changed' })).toBe(false);
  expect(pausedByPerson({ status: 'paused', pauseReason: 'person' })).toBe(true);
});
