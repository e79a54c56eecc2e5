import { stdioCommandHash } from '@corvelane/protocol/model/connectors/command-hash';
import type { ConnectorId } from '@corvelane/protocol';
import { INVISIBLE_CHARACTER } from '@corvelane/protocol/model/plugins/plugin-ids';
import { isAllowed, type DeviceState } from './device-state.ts';

interface ProgramToAllow {
  readonly id: ConnectorId;
  readonly command: string;
  readonly args: readonly string[];
  /** With the names of secrets in place of the secrets. */
  readonly env: Readonly<Record<string, string>>;
  /** The plugin that ships it. */
  readonly plugin?: string | undefined;
}

export interface ConsentPrompt {
  readonly message: string;
  readonly detail: string;
}

/** Whether the connector may start this very program. Asks the person unless they allowed exactly that. */
export async function askForConsent(
  device: DeviceState,
  { id, command, args, env, plugin }: ProgramToAllow,
  confirm: (prompt: ConsentPrompt) => Promise<boolean>,
): Promise<boolean> {
  const fingerprint = stdioCommandHash(command, args, env);
  const before = await device.read();
  if (before.consent[id]?.fingerprint === fingerprint && isAllowed(before, id)) return true;
  const granted = await confirm(stdioConsentPrompt(command, args, Object.keys(env), plugin));
  // For the bundle that the person was asked about: another one may have come meanwhile.
  const bundle = before.bundles[id];
  await device.change(({ consent }) => {
    consent[id] = { granted, fingerprint, ...(bundle !== undefined && { bundle }) };
  });
  return granted;
}

export function stdioConsentPrompt(
  command: string,
  args: readonly string[],
  envNames: readonly string[],
  plugin?: string,
): ConsentPrompt {
  const program = plugin === undefined ? 'a program' : `a program from the “${visible(plugin)}” plugin`;
  return {
    message: `This connector runs ${program} on this computer. Allow it?`,
    detail: visible(`${command} ${args.join(' ')}`) + `\n\nEnvironment: ${visible(envNames.join(', ')) || 'none'}`,
  };
}

/** A line break or a turned direction could make the question read as another one. */
const visible = (text: string): string =>
  text.replace(new RegExp(INVISIBLE_CHARACTER, 'gu'), (one) => `\\u{${one.codePointAt(0)!.toString(16)}}`);
