export type * from '@corvelane/shared/bridge/connectors';
