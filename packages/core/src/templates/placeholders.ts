// What a bundle's texts leave open, "{{key}}", is filled in with the person's answers.
import { ownEntry } from '@corvelane/protocol';
import type { TemplateManifest, TemplateSettings } from '@corvelane/protocol/model/plugins/templates';

/** Has a value in every install. */
export const DESTINATION_KEY = 'destination';

const PLACEHOLDER = /\{\{([A-Za-z][A-Za-z0-9]*)\}\}/g;

export type AskValues = ReadonlyMap<string, string | readonly string[]>;

export function askValues({ asks }: Pick<TemplateManifest, 'asks'>, settings: TemplateSettings): AskValues {
  const values = new Map<string, string | readonly string[]>(
    asks.map(({ key, kind, default: usual = kind === 'list' ? [] : '' }) => [
      key,
      ownEntry(settings.asks, key) ?? usual,
    ]),
  );
  return values.set(DESTINATION_KEY, settings.destination && `${settings.destination}/`);
}

export const substituteAsks = (text: string, values: AskValues): string =>
  text.replace(PLACEHOLDER, (placeholder, key: string) => {
    const value = values.get(key);
    if (value === undefined) return placeholder;
    return typeof value === 'string' ? value : value.map((item) => `- ${item}`).join('\n');
  });

export const placeholdersIn = (text: string): string[] => Array.from(text.matchAll(PLACEHOLDER), ([, key]) => key!);

/** Whether placeholders are filled in there; other files are copied byte for byte. */
export const holdsPlaceholders = (path: string): boolean => path.endsWith('.md') || path.endsWith('.html');
