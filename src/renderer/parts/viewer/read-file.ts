/** How much of a text is shown, counted like a string's length. */
export const TEXT_PREVIEW_LIMIT = 512 * 1024;

export interface ReadText {
  text: string;
  /** There is more in the file. */
  truncated: boolean;
}

export async function fetchFile(url: string, signal: AbortSignal, headers: HeadersInit = {}): Promise<Response> {
  const response = await fetch(url, { signal, cache: 'no-store', headers });
  if (!response.ok) throw new Error(`could not read the file (${response.status})`);
  return response;
}

/** Reads no further than what is kept, however large the file is. */
export async function readText(response: Response, limit: number): Promise<ReadText> {
  let text = '';
  if (!response.body) return { text, truncated: false };
  for await (const part of response.body.pipeThrough(new TextDecoderStream())) {
    text += part;
    if (text.length > limit) return { text: text.slice(0, limit), truncated: true };
  }
  return { text, truncated: false };
}
