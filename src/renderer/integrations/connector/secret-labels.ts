import { ownEntry } from '@corvelane/protocol';

const LABELS: Readonly<Record<string, string>> = {
  API_KEY: 'API key',
  INTERCOM_TOKEN: 'Access token',
  MCP_URL: 'MCP URL',
  PAT: 'Personal access token',
  X_BEARER_TOKEN: 'Bearer token',
  MS365_MCP_CLIENT_ID: 'Application (client) ID',
  MS365_MCP_TENANT_ID: 'Directory (tenant) ID',
  DISCORD_TOKEN: 'Bot token',
  TELEGRAM_BOT_TOKEN: 'Bot token',
};

/** What a service itself calls its secrets, where that differs. */
const CATALOG_LABELS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  snowflake: { PAT: 'Programmatic access token' },
};

const CAPITALS = new Set(['API', 'MCP', 'URL', 'ID', 'MS365', 'PAT', 'X']);

export function secretLabel(name: string, catalog: string | undefined): string {
  return ownEntry(CATALOG_LABELS[catalog ?? ''] ?? {}, name) ?? ownEntry(LABELS, name) ?? secretNameLabel(name);
}

/** "NOTION_API_KEY" reads "Notion API key". */
function secretNameLabel(name: string): string {
  const words = name.split('_').filter(Boolean);
  return words
    .map((word, place) => {
      if (CAPITALS.has(word.toUpperCase())) return word.toUpperCase();
      const small = word.toLowerCase();
      return place === 0 ? small[0]!.toUpperCase() + small.slice(1) : small;
    })
    .join(' ');
}
