/*
 * Puts together the engine's first message from facts the caller has gathered. It adds what this
 * process knows itself: the system user, the application's version and the folders derived from
 * `userData` and `APP_FOLDER`.
 */
import { userInfo } from 'node:os';
import { join } from 'node:path';
import type { EmbeddingPlace, InitMessage, Remembered, WorkerSecrets } from '@corvelane/shared/engine-messages';
import { connectorsFolder } from '../start/folders.ts';
import { APP_FOLDER, appVersion, isPackaged, nodeRuntimePath } from '../start/identity.ts';

/**
 * A packaged application may not download a model, so it depends on what lies in `modelPath` or
 * `cacheDir`.
 */
export const embeddingModel = (userData: string): EmbeddingPlace => ({
  modelPath: join(APP_FOLDER, 'models'),
  allowDownload: !isPackaged,
  cacheDir: join(userData, 'models'),
});

interface InitFacts {
  workspace: string;
  /**
   * When absent, the key is left out of the message instead of being sent as undefined.
   */
  expected?: InitMessage['expected'];
  remembered: Remembered;
  userData: string;
  personalRoot: string;
  /**
   * Spread flat into the message right after `type`, so a later field of the same name would
   * replace a secret.
   */
  secrets: WorkerSecrets;
  approvalSecret: string;
  device: string;
  monitoring: InitMessage['monitoring'];
  cloudApi: string;
}

/** The first message of an engine, with everything it needs to serve the workspace. */
export function initMessage(facts: InitFacts): InitMessage {
  const { workspace, expected, remembered, userData, secrets, personalRoot } = facts;
  const { approvalSecret, device, monitoring, cloudApi } = facts;
  // The login name serves as both id and display name. `userInfo` throws if the system has no
  // entry for the user.
  const { username } = userInfo();
  return {
    type: 'init',
    ...secrets,
    workspacePath: workspace,
    ...(expected && { expected }),
    remembered,
    personalRoot,
    user: { kind: 'user', id: username, displayName: username },
    device,
    embedding: embeddingModel(userData),
    approvalSecret,
    connectorsDir: connectorsFolder(userData),
    pluginAuditDir: join(userData, 'plugin-audit'),
    builtInServersDir: join(APP_FOLDER, 'src/connector-servers'),
    externalAgentsDir: join(userData, 'external-agents'),
    nodeExecPath: nodeRuntimePath,
    appVersion,
    monitoring,
    cloudApi,
    templatesCacheDir: join(userData, 'templates'),
  };
}
