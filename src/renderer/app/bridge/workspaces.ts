export type * from '@corvelane/shared/bridge/workspaces';
