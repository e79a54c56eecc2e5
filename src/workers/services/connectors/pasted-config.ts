// Other programs' configurations of tool servers, as people paste them.
import { firstIssueInWords } from '@corvelane/agents/connectors/definitions/issue-in-words';
import { PASTED_CONFIG_KEYS } from '@corvelane/protocol/model/connectors/connectors';
import { isObject } from '@corvelane/protocol/util/objects';
import { record, z } from '@corvelane/protocol/util/schema';
import { parseJson } from '@corvelane/storage';

const WRONG_TOP_KEY_MESSAGE = 'Expected a "mcpServers", "context_servers" or "servers" object.';
const NOT_JSON = 'That is not valid JSON.';

const Texts = z.record(z.string(), z.string());
const Enabled = z.boolean().optional();

/** Some editors keep the arguments beside the path of the program. */
const Command = z.union([z.string().min(1), record({ path: z.string().min(1), args: z.array(z.string()).optional() })]);
const LocalProgram = record({
  command: Command,
  args: z.array(z.string()).optional(),
  env: Texts.optional(),
  enabled: Enabled,
}).transform(({ command, args, ...entry }) =>
  typeof command === 'string'
    ? { ...entry, command, args }
    : { ...entry, command: command.path, args: args ?? command.args },
);
const RemoteServer = record({
  url: z.string().min(1),
  headers: Texts.optional(),
  type: z
    .enum(['http', 'streamable-http', 'streamableHttp', 'streamable_http', 'sse'])
    .transform((type) => (type === 'sse' ? type : 'http'))
    .optional(),
  enabled: Enabled,
});
const PastedServer = z.union([LocalProgram, RemoteServer]);
export type PastedServer = z.infer<typeof PastedServer>;

const Servers = z.record(z.string(), z.unknown());
const PastedConfig = record({ mcpServers: Servers, context_servers: Servers, servers: Servers })
  .partial()
  .refine((config) => PASTED_CONFIG_KEYS.some((key) => config[key]), WRONG_TOP_KEY_MESSAGE);

/** The servers by name; null for one that cannot be read. */
export function pastedServers(text: string): Map<string, PastedServer | null> {
  const json = parseJson(text);
  if (!json.ok) throw new Error(NOT_JSON);
  const config = PastedConfig.safeParse(json.value);
  if (!config.success) throw new Error(firstIssueInWords(config.error.issues[0]));
  const servers = PASTED_CONFIG_KEYS.map((key) => config.data[key]).find((found) => found) ?? {};
  return new Map(Object.entries(servers).map(([name, entry]) => [name, readServer(entry)]));
}

function readServer(entry: unknown): PastedServer | null {
  if (!isObject(entry)) return null;
  const { serverUrl, httpUrl = serverUrl, url = httpUrl } = entry; // programs name it differently
  return PastedServer.safeParse({ ...entry, url }).data ?? null;
}

export const SINGLE_PLACEHOLDER = /^\$\{(\w+)\}$/;

interface SplitValues {
  /** What may stand on a page: each secret by its name. */
  readonly template: Record<string, string>;
  readonly secrets: Record<string, string>;
}

/** Takes every value for a secret that is neither blank nor already the name of one. */
export function extractPastedSecrets(
  values: Readonly<Record<string, string>>,
  // Only such characters can name a secret on a page.
  nameOf = (key: string): string => key.replace(/\W+/g, '_'),
): SplitValues {
  const template: Record<string, string> = {};
  const secrets: Record<string, string> = {};
  for (const [key, value] of Object.entries(values)) {
    const isOpen = value.trim() === '' || SINGLE_PLACEHOLDER.test(value);
    template[key] = isOpen ? value : `\${${nameOf(key)}}`;
    if (!isOpen) secrets[nameOf(key)] = value;
  }
  return { template, secrets };
}

export const headerSecretName = (header: string): string =>
  header
    .replace(/[^A-Za-z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .toUpperCase();
