/*
 * Gives the settings form its starting values, checks the destination and splits list answers.
 */
import type { TemplateDestination, TemplateIndexEntry, TemplateSettings } from '@corvelane/protocol';

/** What an install begins with before the person has said anything. */
export function defaultTemplateSettings({
  name,
  destination,
  asks,
}: Pick<TemplateIndexEntry, 'name' | 'destination' | 'asks'>): TemplateSettings {
  return {
    destination: destination === 'folder' ? name : '',
    asks: Object.fromEntries(asks.map((ask) => [ask.key, ask.default ?? (ask.kind === 'list' ? [] : '')])),
  };
}

export function destinationProblem(kind: TemplateDestination, destination: string): string | null {
  // Refuses blank names, either slash and two dots in a row: "CRM" passes, "a/b" and "a..b" do
  // not.
  const isPlain = destination.trim() !== '' && !/[/\\]|\.\./.test(destination);
  return kind === 'root' || isPlain ? null : 'Use a plain folder name, without slashes.';
}

/**
 * Turns " a ", a blank line and "b" into ['a', 'b'].
 */
export const askLines = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
