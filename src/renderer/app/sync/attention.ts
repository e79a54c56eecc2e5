import { type AttentionChoice, type AttentionItem, type AttentionReason, folderName } from '@corvelane/protocol';
import { cloudRefusalSentence } from './cloud-refusals.ts';

const REASONS: Readonly<Record<AttentionReason, string>> = {
  binary_conflict:
    "Changed on two devices at the same time. The other device's version is in the folder now. Your version is saved separately.",
  permission_denied: 'Kept here because you may not change this workspace.',
  read_only: 'Kept here because the cloud lets you read this workspace only.',
  refused: 'Refused',
  file_in_use: 'A newer version is waiting. Close the file in the app that has it open, then retry.',
  already_in_workspace:
    'The workspace already had this with different content. Its version is in the folder now. Yours is saved separately.',
};

export const syncRefusalSentence = ({ reason, code }: Pick<AttentionItem, 'reason' | 'code'>): string =>
  reason === 'refused' && code ? cloudRefusalSentence(code) : REASONS[reason];

type Labels = Partial<Record<AttentionChoice, string>>;
const TWO_VERSIONS: Labels = {
  retry: 'Keep my version',
  review: 'Compare',
  keep_both: 'Keep both…',
  discard: 'Keep the other version',
};
const NOT_ALLOWED: Labels = { retry: 'Put back', review: 'Compare', save_copy: 'Save a copy…', discard: 'Discard' };
const CHOICES: Readonly<Record<AttentionReason, Labels>> = {
  binary_conflict: TWO_VERSIONS,
  already_in_workspace: TWO_VERSIONS,
  permission_denied: NOT_ALLOWED,
  read_only: NOT_ALLOWED,
  refused: { retry: 'Retry', discard: 'Discard' },
  file_in_use: { retry: 'Retry now' },
};

export const attentionChoiceLabel = ({ reason }: Pick<AttentionItem, 'reason'>, choice: AttentionChoice): string =>
  CHOICES[reason][choice] ?? choice;

export const attentionFileName = ({ path }: Pick<AttentionItem, 'path'>): string => folderName(path);

export const attentionArrivedSentence = (items: readonly Pick<AttentionItem, 'path'>[]): string =>
  items.length === 1 ? `${attentionFileName(items[0]!)} needs attention.` : `${items.length} items need attention.`;
