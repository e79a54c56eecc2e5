import type { ServerResponse } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';
import type { RunStreamEvent } from '@corvelane/protocol/ipc/events';
import { RUN_STREAM_END_EVENT, RUN_STREAM_ENGINE_EVENT } from '@corvelane/protocol/model/cloud/cloud-runs';

/** Tells the devices that follow a run what it does. Whoever comes late hears only what is still to come. */
export class RunStream {
  readonly #followers = new Set<ServerResponse>();
  readonly #followed = Promise.withResolvers<void>();

  follow(response: ServerResponse): void {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write(': following\n\n');
    response.on('close', () => this.#followers.delete(response));
    this.#followers.add(response);
    this.#followed.resolve();
  }

  /** Waits for the first follower, though not for long. */
  async followedWithin(milliseconds: number): Promise<void> {
    await Promise.race([this.#followed.promise, pause(milliseconds)]);
  }

  tell(event: RunStreamEvent): void {
    this.send(RUN_STREAM_ENGINE_EVENT, JSON.stringify({ ...event, addedByNewerCloud: true }));
  }

  send(name: string, data: string): void {
    for (const follower of this.#followers) follower.write(`event: ${name}\ndata: ${data}\n\n`);
  }

  end(): void {
    this.send(RUN_STREAM_END_EVENT, '{}');
    this.leave('cut');
  }

  /** Closes the streams without a word, or leaves them open for nothing. */
  leave(how: 'cut' | 'silent'): void {
    if (how === 'cut') for (const follower of this.#followers) follower.end();
    this.#followers.clear();
  }
}
