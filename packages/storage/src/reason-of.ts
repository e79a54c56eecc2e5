/**
 * Gives a readable reason for whatever was thrown, Error or not.
 */
export function reasonOf(cause: unknown): string {
  return cause instanceof Error ? cause.message : String(cause);
}
