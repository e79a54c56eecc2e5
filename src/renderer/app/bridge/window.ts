export type * from '@corvelane/shared/bridge/window';
