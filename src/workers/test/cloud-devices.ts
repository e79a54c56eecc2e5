// Devices of one person, each with a folder that follows the same workspace of the cloud.
import { join } from 'node:path';
import type { EngineClient, EngineEvent } from '@corvelane/protocol';
import { vi } from 'vitest';
import { startCloud } from '../../../e2e/stand-ins/cloud/cloud.ts';
import { startModelServer } from '../../../e2e/stand-ins/model-server.ts';
import { keysFor, type RunningEngine, startEngine } from './running-engine.ts';

/**
 * This engine offers the extra test tools, so that agents on a device can ask and propose.
 */
const withTools = join(import.meta.dirname, 'engine-with-tools.ts');

export interface CloudDevice {
  ask: EngineClient;
  events: EngineEvent[];
}

export type CloudDevices = Awaited<ReturnType<typeof startCloudDevices>>;

/** `content` is what the workspace holds in the cloud. */
export async function startCloudDevices(content: Record<string, string>, deviceNames: readonly string[]) {
  const [cloud, models] = await Promise.all([startCloud(), startModelServer()]);
  // Made once, before any device starts, so that they all connect to the same id.
  const workspace = await cloud.workspace({ content });
  const { address: api, mara } = cloud;
  // All devices sign in as the same person; only the device name sets them apart.
  const cloudSession = { api, userId: mara.id, cookie: mara.cookie, appVersion: '1.0.0' };
  const engines: RunningEngine[] = [];

  const devices = deviceNames.map(async (deviceName): Promise<CloudDevice> => {
    // No root is given, so each device gets a new folder of its own.
    const engine = startEngine({ script: withTools, secrets: { ...keysFor(models), deviceName, cloudSession } });
    // Noted before the first wait, so that the list holds the engine however long its window
    // takes.
    engines.push(engine);
    const { ask, events } = await engine.window();
    // The sign-in may still be on its way.
    await vi.waitFor(() => ask['cloud.connect']({ workspaceId: workspace.id, name: 'Studio' }), 30_000);
    return { ask, events };
  });
  return {
    cloud,
    models,
    workspace,
    devices: await Promise.all(devices),
    close: async (): Promise<void> => {
      // The engines end first, while the cloud and the model server that they talk to are still
      // there.
      await Promise.all(engines.map((engine) => engine.stop()));
      await Promise.all([cloud.close(), models.close()]);
    },
  };
}
