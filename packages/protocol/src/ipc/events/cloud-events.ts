/*
 * Pairs two cloud event names with their model schemas, for spreading into `EngineEvent`.
 */
import { CloudActivityEntry, CloudSyncStatus } from '../../model/cloud/cloud-sync.ts';
import { event } from './event.ts';

export const cloudEvents = [
  event('cloud.status', { status: CloudSyncStatus }),
  event('cloud.activity', { entry: CloudActivityEntry }),
] as const;
