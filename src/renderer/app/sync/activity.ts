import { AttentionReason } from '@corvelane/protocol/model/cloud/attention-reasons';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import { syncRefusalSentence } from './attention.ts';
import { cloudRefusalSentence } from './cloud-refusals.ts';
import { isSyncFailure, syncFailureSentence } from './sync-status.ts';

const EVENTS: Readonly<Record<CloudActivityEntry['event'], string>> = {
  uploaded: 'Uploaded',
  downloaded: 'Downloaded',
  removed: 'Removed here',
  refused: 'Refused',
  recovered: 'Set aside',
  failed: 'Sync failed',
};
export const activityEventLabel = ({ event }: Pick<CloudActivityEntry, 'event'>): string => EVENTS[event];

const SET_ASIDE = AttentionReason.exclude(['refused', 'file_in_use']);

export function activityDetailSentence({ event, detail }: Pick<CloudActivityEntry, 'event' | 'detail'>): string | null {
  if (!detail) return null;
  if (event === 'refused') return cloudRefusalSentence(detail);
  if (event === 'failed') return isSyncFailure(detail) ? syncFailureSentence(detail) : detail;
  if (event !== 'recovered') return detail === 'moved' ? 'Moved' : detail;
  const reason = SET_ASIDE.safeParse(detail).data;
  return reason ? syncRefusalSentence({ reason }) : detail;
}
