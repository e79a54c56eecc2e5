import { isObject } from '@corvelane/protocol';
import { PASTED_CONFIG_KEYS } from '@corvelane/protocol/model/connectors/connectors';
import { builtInConnectorNameProblem } from '../../parts/connectors/catalog/connector-catalog.ts';

interface PasteSubmission {
  /** For the engine; null when nothing is left to add. */
  config: string | null;
  /** What is not added, and why. */
  warning: string | null;
}

/** Takes out the servers that have the name of a service of the catalogue. What is no configuration stays as it is. */
export function pasteSubmission(pasted: string): PasteSubmission {
  const config = readConfig(pasted);
  const key = config && PASTED_CONFIG_KEYS.find((key) => isRecord(config[key]));
  if (!key) return { config: pasted, warning: null };
  const problems: string[] = [];
  const servers = Object.entries(config[key]!).filter(([name]) => {
    const problem = builtInConnectorNameProblem(name);
    if (problem) problems.push(problem);
    return !problem;
  });
  return {
    config:
      servers.length || !problems.length ? JSON.stringify({ ...config, [key]: Object.fromEntries(servers) }) : null,
    warning: problems.join(' ') || null,
  };
}

const TEXT = String.raw`("(?:\\.|[^"\\])*")`;
const COMMENT = new RegExp(String.raw`${TEXT}|//.*|/\*[^]*?\*/`, 'g');
const LAST_COMMA = new RegExp(String.raw`${TEXT}|,(?=\s*[}\]])`, 'g');

/**
 * People paste what a server's instructions show: a whole file, with comments as editors allow them, or only a part of
 * one, such as the entry without the braces round it.
 */
function readConfig(pasted: string): Record<string, unknown> | null {
  const plain = pasted.replace(COMMENT, '$1').replace(LAST_COMMA, '$1').trim();
  const config = parsed(plain) ?? parsed(`{${plain.replace(/,$/, '')}}`);
  if (!config || PASTED_CONFIG_KEYS.some((key) => key in config)) return config;
  const within = Object.values(config).find(
    (part) => isRecord(part) && PASTED_CONFIG_KEYS.some((key) => isRecord(part[key])),
  );
  if (within) return within as Record<string, unknown>;
  const entries = Object.values(config);
  return entries.length > 0 && entries.every(isServer) ? { mcpServers: config } : config;
}

const isRecord = (value: unknown): value is Record<string, unknown> => isObject(value) && !Array.isArray(value);

const isServer = (entry: unknown): boolean =>
  isRecord(entry) && Object.keys(entry).some((key) => key === 'command' || /url$/i.test(key));

function parsed(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
