export type * from '@corvelane/shared/bridge/system';
