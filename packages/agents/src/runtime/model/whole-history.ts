/**
 * Has every request carry the whole conversation. By default OpenAI's client only refers to the vendor's own copy, which
 * is deleted after some weeks, and which another key or address does not have.
 */
export const WHOLE_HISTORY = { openai: { store: false } } as const;
