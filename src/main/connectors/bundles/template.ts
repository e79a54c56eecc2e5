// How a connector's page starts the program of a bundle, with what the person has set in its place.
import type { McpbUserConfigValue } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { BundleManifest, ServerLaunch, UserConfig } from './manifest.ts';

interface TemplateOptions {
  /** What the person has filled in; undefined as long as nobody was asked. */
  readonly given?: UserConfig | undefined;
  /** Whether the device keeps a secret setting already. */
  readonly holds?: (name: string) => boolean;
  readonly platform?: NodeJS.Platform;
}

type BundleTemplate = ServerLaunch & { secrets?: string[] };

const SETTING = /\$\{user_config\.([^}]+)\}/g;
const ONE_SETTING = /^\$\{user_config\.([^}]+)\}$/;

/** Null while a required setting has no value, and where the bundle does not say how it starts. */
export function bundleTemplateConfig(manifest: BundleManifest, options: TemplateOptions = {}): BundleTemplate | null {
  const { given, holds = () => false, platform = process.platform } = options;
  const { user_config: fields, server } = manifest;
  if (!server.mcp_config) return null;
  const { platform_overrides: overrides = {}, ...everywhere } = server.mcp_config;
  const { command, args, env } = { ...everywhere, ...ownEntry(overrides, platform) };

  const values: UserConfig = { ...defaultsOf(manifest), ...given };
  const isSet = (name: string): boolean => !isBlank(ownEntry(values, name)) || holds(name);
  if (Object.entries(fields).some(([name, { required }]) => required && !isSet(name))) return null;

  const secrets = new Set<string>();
  /** A list stands for several texts, and what was left open for none. */
  function textsOf(name: string): string[] {
    if (!ownEntry(fields, name)?.sensitive) return stringifyConfigValue(ownEntry(values, name));
    if (given && !isSet(name)) return [];
    secrets.add(name);
    return [`\${${name}}`];
  }
  const filled = (text: string): string[] => {
    const [, only] = ONE_SETTING.exec(text) ?? [];
    return only === undefined ? [text.replace(SETTING, (_, name: string) => textsOf(name).join(','))] : textsOf(only);
  };
  const filledEnv = Object.entries(env ?? {}).flatMap(([name, text]) => {
    const texts = filled(text);
    return texts.length > 0 ? [[name, texts.join(',')]] : [];
  });
  const launch = {
    command: filled(command).join(' '),
    ...(args && { args: args.flatMap(filled) }),
    ...(env && { env: Object.fromEntries(filledEnv) as Record<string, string> }),
  };
  return { ...launch, ...(secrets.size > 0 && { secrets: [...secrets] }) };
}

const defaultsOf = ({ user_config: fields }: BundleManifest): UserConfig =>
  Object.fromEntries(
    Object.entries(fields).flatMap(([name, { default: value }]) => (value === undefined ? [] : [[name, value]])),
  );

const isBlank = (value: McpbUserConfigValue | undefined): boolean =>
  value === undefined || value === '' || (Array.isArray(value) && value.every((one) => one === ''));

function stringifyConfigValue(value: McpbUserConfigValue | undefined): string[] {
  if (value === undefined || isBlank(value)) return [];
  return Array.isArray(value) ? value : [String(value)];
}
