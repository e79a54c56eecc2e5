/*
 * Measures the round trip of a small question to the engine's process beside the same request sent
 * through a bare socket to an echo. The two take turns for 10001 rounds, and the medians are
 * compared. Both processes are ended and the engine's folders removed afterwards.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect } from 'node:net';
import { PROTOCOL_VERSION } from '@corvelane/protocol';
import { startEngine } from '../../src/workers/test/running-engine.ts';
import { inTurns, type Figure } from './figure.ts';

/**
 * Sends back whatever comes in, without holding small packets back, and prints the port that the
 * system chose, which the measurement reads as its first output.
 */
const ECHO = `
  const server = require('node:net').createServer((socket) => socket.setNoDelay().pipe(socket));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

/** A question that the engine answers from memory, beside an echo through a plain socket to another process. */
export async function measurePort(): Promise<Figure[]> {
  const { child, root, window } = startEngine();
  const echo = spawn(process.execPath, ['-e', ECHO], { stdio: ['ignore', 'pipe', 'inherit'] });
  try {
    const [port] = await once(echo.stdout, 'data');
    const socket = connect(Number(port), '127.0.0.1').setNoDelay();
    await once(socket, 'connect');
    const { ask } = await window();
    const params = { path: '', protocolVersion: PROTOCOL_VERSION };
    const request = JSON.stringify({ rpc: 'req', id: 1, method: 'workspace.open', params });
    // Asked once outside the timing, so that the rounds do not include the first opening.
    await ask['workspace.open'](params);
    const trip = await inTurns(
      10_001,
      () => ask['workspace.open'](params),
      async () => {
        socket.write(request);
        await once(socket, 'data');
      },
    );
    socket.destroy();
    return [{ name: 'a question to the engine', ...trip, target: { times: 2 } }];
  } finally {
    echo.kill();
    child.kill();
    // Killing only asks for the end. The folders are removed once the process is gone and can no
    // longer write to them.
    await child.ended;
    for (const folder of [root, `${root}-personal`]) rmSync(folder, { recursive: true, force: true });
  }
}
