import { RpcError } from '@corvelane/protocol/ipc/rpc-error';
import { engineUnavailableSentence, errorSentence } from './failure-sentences.ts';

test.each([
  ['boom', 'boom'],
  [new RpcError('gone', 'file_not_found', { path: 'Notes/Plan.md' }), '“Plan” no longer exists.'],
  [new RpcError('gone', 'file_not_found', { path: 'Notes/$& costs.md' }), '“$& costs” no longer exists.'],
  [new RpcError('gone', 'file_not_found'), 'gone'],
  [new RpcError('taken', 'name_taken', { path: 'Board.excalidraw' }), '“Board” already exists there.'],
  [new RpcError('odd', 'constructor' as never), 'odd'],
  [new RpcError('late', 'offer_not_open'), 'That offer was already answered.'],
  [new Error('Error invoking: cvl.ipc.bad_payload: x'), 'Corvelane rejected a request from this page.'],
  [new Error('cvl.ipc.bad_payloads'), 'cvl.ipc.bad_payloads'],
])('%s is told as %s', (failure, sentence) => {
  expect(errorSentence(failure)).toBe(sentence);
});

test.each([
  [{ code: 'engine-failed' }, 'The workspace could not be opened.'],
  [
    { code: 'engine-failed', reason: 'history-migration-failed' },
    "This workspace's history could not be upgraded. Nothing was changed.",
  ],
  [{ code: 'engine-not-started' }, 'The workspace engine did not start.'],
] as const)('%o is told as %s', (notice, sentence) => {
  expect(engineUnavailableSentence(notice)).toBe(sentence);
});
