/** What a text of so many UTF-16 code units will roughly cost a model in tokens. */
export function estimateTokensOfChars(count: number): number {
  return Math.ceil(count / 4);
}

export function estimateTokens(text: string): number {
  return estimateTokensOfChars(text.length);
}
