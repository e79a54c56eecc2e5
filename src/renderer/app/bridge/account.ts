export type * from '@corvelane/shared/bridge/account';
