/** More than any tool has to say at once, and still little beside the memory of a computer. */
export const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;
export const TOO_MUCH = 'it sent more than 10 MB at once';

const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;

/** The response, cut off where a single message of it grows too long. A stream may bring any number of them. */
export function limited(response: Response): Response {
  if (!response.body) return response;
  const isStream = response.headers.get('content-type')?.startsWith('text/event-stream') ?? false;
  let bytes = 0;
  let lineIsEmpty = false;
  const counted = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      bytes += chunk.byteLength;
      if (isStream) {
        // An empty line ends a message.
        for (let at = 0; at < chunk.length; at += 1) {
          if (chunk[at] === LINE_FEED) {
            if (lineIsEmpty) bytes = chunk.length - at - 1;
            lineIsEmpty = true;
          } else if (chunk[at] !== CARRIAGE_RETURN) lineIsEmpty = false;
        }
      }
      if (bytes > MAX_MESSAGE_BYTES) controller.error(new Error(TOO_MUCH));
      else controller.enqueue(chunk);
    },
  });
  const { status, statusText, headers } = response;
  return new Response(response.body.pipeThrough(counted), { status, statusText, headers });
}
