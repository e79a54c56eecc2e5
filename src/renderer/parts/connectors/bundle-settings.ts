import type { McpbUserConfigValue } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol';
import type { ConnectorsBridge, InstalledBundle } from '@corvelane/shared/bridge/connectors';

// A bundle asks for settings in its own words. A form holds them as text and ticks.

type Schema = InstalledBundle['userConfigSchema'];
type Values = Readonly<Record<string, McpbUserConfigValue>>;
export type UserConfigForm = Readonly<Record<string, string | boolean>>;

const formValue = (value: unknown): string | boolean => {
  if (typeof value === 'boolean') return value;
  return Array.isArray(value) ? value.join(', ') : String(value);
};

const mapFields = <From, To>(
  fields: Readonly<Record<string, From>>,
  change: (field: From, name: string) => To | undefined,
) =>
  Object.fromEntries(
    Object.entries(fields).flatMap(([name, field]) => {
      const changed = change(field, name);
      return changed === undefined ? [] : [[name, changed]];
    }),
  ) as Record<string, To>;

export const userConfigDefaults = (schema: Schema): UserConfigForm =>
  mapFields(schema, (field) => (field['default'] === undefined ? undefined : formValue(field['default'])));

export const userConfigFormValues = (stored: Values): UserConfigForm => mapFields(stored, formValue);

/** Whether every field that must be filled in is. A tick always has a value. */
export const userConfigComplete = (schema: Schema, form: UserConfigForm): boolean =>
  Object.entries(schema).every(
    ([name, { required, type }]) => !required || type === 'boolean' || String(ownEntry(form, name) ?? '').trim() !== '',
  );

export const typedUserConfig = (schema: Schema, form: UserConfigForm): Record<string, McpbUserConfigValue> =>
  mapFields(schema, ({ type, multiple }, name): McpbUserConfigValue | undefined => {
    const value = ownEntry(form, name);
    if (type === 'boolean') return value === true;
    if (value === undefined) return undefined;
    const text = String(value);
    if (type === 'number') return Number.isFinite(Number(text)) ? Number(text) : undefined;
    if (!multiple) return text;
    return text
      .split(',')
      .map((piece) => piece.trim())
      .filter(Boolean);
  });

/** Ends at the first value that cannot be kept. */
export async function saveUserConfig(
  bridge: Pick<ConnectorsBridge, 'connectorSetSecret' | 'connectorSetUserConfigValue'>,
  connectorId: string,
  schema: Schema,
  values: Values,
): Promise<void> {
  for (const [name, { sensitive }] of Object.entries(schema)) {
    const value = ownEntry(values, name);
    if (value === undefined) continue;
    const { error } = sensitive
      ? await bridge.connectorSetSecret(connectorId, name, String(value))
      : await bridge.connectorSetUserConfigValue(connectorId, name, value);
    if (error) throw new Error(error);
  }
}
