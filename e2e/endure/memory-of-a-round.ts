// A device in a process of its own, which tells by how many bytes its memory grew in a round.
import type { StandInCloud } from '../stand-ins/cloud/cloud.ts';
import { type Device, openDevice } from '../../packages/core/src/replica/test/device.ts';

const [cloud = '', workspace = '', root = ''] = process.argv.slice(2);
const account = JSON.parse(cloud) as StandInCloud;
const device: Device = await openDevice(account, JSON.parse(workspace), { root });
// Before that, much of the application is not even loaded.
await device.round();
process.once('message', async () => {
  device.replica.state.walkDue = true;
  const before = process.memoryUsage.rss();
  let most = before;
  const looking = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 20);
  await device.round();
  clearInterval(looking);
  await device.abandon();
  process.send!(most - before);
  process.disconnect();
});
process.send!('ready');
