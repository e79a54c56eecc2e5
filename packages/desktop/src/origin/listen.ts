import type { Server } from 'node:net';

const ATTEMPTS = 20;
const NO_IPV6 = ['EADDRNOTAVAIL', 'EAFNOSUPPORT'];

/**
 * Listens with one port on both loopback addresses. The browser tries `::1` first, so a stranger who held the port
 * there would be sent the secret. Answers the port: the preferred one if it is free.
 */
export async function listenOnLoopback(v4: Server, v6: Server, preferredPort = 0): Promise<number> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const wanted = attempt === 0 ? preferredPort : 0;
    const failure = await listen(v4, '127.0.0.1', wanted);
    if (failure) {
      if (wanted === 0) throw failure;
      continue;
    }
    const port = (v4.address() as { port: number }).port;
    const failure6 = await listen(v6, '::1', port);
    if (!failure6 || NO_IPV6.includes(failure6.code ?? '')) return port;
    await new Promise((done) => v4.close(done));
  }
  throw new Error('No port is free for the application window.');
}

function listen(server: Server, host: string, port: number): Promise<NodeJS.ErrnoException | null> {
  return new Promise((resolve) => {
    const failed = (error: NodeJS.ErrnoException): void => resolve(error);
    server.once('error', failed);
    server.listen({ port, host, exclusive: true }, () => {
      server.off('error', failed);
      resolve(null);
    });
  });
}
