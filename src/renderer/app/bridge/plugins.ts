export type * from '@corvelane/shared/bridge/plugins';
