import { afterAll, beforeAll, vi } from 'vitest';
import { startCloud, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { letApplicationsDie } from './lives.ts';

/** For a file of tests: the stand-in cloud, beside which applications can be killed. They say what they like meanwhile. */
export function cloudAndKills(): () => StandInCloud {
  let cloud: StandInCloud;
  let stopKilling: () => void;
  beforeAll(async () => {
    cloud = await startCloud();
    vi.spyOn(console, 'error').mockReturnValue();
    stopKilling = letApplicationsDie();
  });
  afterAll(async () => {
    stopKilling();
    await cloud.close();
  });
  return () => cloud;
}
