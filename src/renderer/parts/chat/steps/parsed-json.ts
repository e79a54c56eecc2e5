/** What a tool took or gave, where that was a record; undefined for plain text. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
