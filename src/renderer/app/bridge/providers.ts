export type * from '@corvelane/shared/bridge/providers';
