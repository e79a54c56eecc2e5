type Write = (chunk: string | Uint8Array, ...rest: unknown[]) => boolean;

/**
 * The shell keeps what this process prints in its log, which people send along with a problem. Errors of other parties
 * may quote an address or a header, so every line passes here.
 */
export function hideInOutput(hide: (text: string) => string): void {
  for (const stream of [process.stdout, process.stderr]) {
    const write = stream.write.bind(stream) as Write;
    const hidden: Write = (chunk, ...rest) =>
      write(hide(typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString()), ...rest);
    stream.write = hidden as typeof stream.write;
  }
}
