/** What the reader needs of a response. `fetch` answers such a thing. */
interface BodySource {
  readonly headers: { get(name: string): string | null };
  readonly body: AsyncIterable<Uint8Array> | null;
}

/**
 * Reads a body of at most `maxBytes`. A longer one is refused with the error that `tooBig` makes, before anything is
 * read when its length is declared; or it is cut there with `truncate`.
 */
export async function readCappedBody(
  { headers, body }: BodySource,
  maxBytes: number,
  tooBig: () => Error,
  truncate = false,
): Promise<Uint8Array> {
  if (!body) return new Uint8Array();
  if (!truncate && Number(headers.get('content-length') ?? 0) > maxBytes) {
    await cancel(body);
    throw tooBig();
  }
  const chunks: Uint8Array[] = [];
  let total = 0;
  // Leaving the loop early ends the stream.
  for await (const chunk of body) {
    total += chunk.byteLength;
    if (total > maxBytes && !truncate) throw tooBig();
    if (total < maxBytes || (total === maxBytes && !truncate)) {
      chunks.push(chunk);
      continue;
    }
    chunks.push(chunk.subarray(0, chunk.byteLength - (total - maxBytes)));
    break;
  }
  return Uint8Array.from(Buffer.concat(chunks));
}

/** A stream that nobody began to read only ends when it is told to. */
async function cancel(body: AsyncIterable<Uint8Array>): Promise<void> {
  if (body instanceof ReadableStream) await body.cancel();
  else if ('destroy' in body && typeof body.destroy === 'function') body.destroy();
}
