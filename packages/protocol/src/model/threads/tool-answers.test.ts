/*
 * Checks how a tool's answer is read as a failure: `unmetCall` gives the text that explains it, or
 * null when the call did what was asked or nothing shows otherwise. Answers come as plain strings,
 * as objects with a message, as content parts with an error flag, or as command results.
 */
import { expect, test } from 'vitest';
import { AWAITS_REVIEW, TOOK_EFFECT, unmetCall } from './tool-answers.ts';

const NO_MATCH = 'No match in Plan.md. Read the file and copy the text exactly.';

// The marker sentences decide for edits, even where `proposed` is false. A page that merely begins
// like a refusal but runs on over more lines counts as read. For a command the exit code decides,
// not stderr: a warning with code 0 is no failure.
test.each<[string, unknown, string | null]>([
  ['edit_file', NO_MATCH, NO_MATCH],
  ['edit_file', `Edited Plan.md. ${TOOK_EFFECT}\n\nNotes for agents apply.`, null],
  ['write_file', `Proposed a write to Plan.md. ${AWAITS_REVIEW}`, null],
  ['edit_canvas', { proposed: false, message: 'Refused: ../x.' }, 'Refused: ../x.'],
  ['edit_canvas', { proposed: false, message: `Edited Map. ${TOOK_EFFECT}` }, null],
  [
    'read_file',
    'Access denied: Pay.md is outside your spaces (Notes).',
    'Access denied: Pay.md is outside your spaces (Notes).',
  ],
  ['read_file', 'Access denied: that is what the page said.\nAnd more.', null],
  [
    'create_task',
    'You already did exactly this in this turn. Do not repeat it.',
    'You already did exactly this in this turn. Do not repeat it.',
  ],
  ['create_task', { status: 'dispatched', message: 'Handed on.' }, null],
  ['notes__find', { isError: true, content: [{ type: 'text', text: 'No such note.' }] }, 'No such note.'],
  ['notes__find', { isError: true, content: [] }, 'The tool failed without a word.'],
  ['notes__find', { content: [{ type: 'text', text: 'Found.' }] }, null],
  ['bash', { stdout: 'half', stderr: 'ls: no such file\n', exitCode: 2 }, 'ls: no such file'],
  ['bash', { stdout: '', stderr: '', exitCode: 1 }, 'The command ended with code 1.'],
  ['bash', { stdout: 'a', stderr: 'a warning', exitCode: 0 }, null],
  ['list_files', '(empty workspace)', null],
  ['constructor', 'x', null],
  ['edit_file', undefined, null],
])('%s answers %j', (tool, answer, failure) => {
  expect(unmetCall(tool, answer)).toBe(failure);
});
