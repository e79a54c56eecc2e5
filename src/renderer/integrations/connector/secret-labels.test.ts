import { expect, test } from 'vitest';
import { secretLabel } from './secret-labels.ts';

test.each([
  ['PAT', 'snowflake', 'Programmatic access token'],
  ['PAT', 'databricks', 'Personal access token'],
  ['DISCORD_TOKEN', undefined, 'Bot token'],
  ['NOTION_API_KEY', undefined, 'Notion API key'],
  ['X_CLIENT_ID', undefined, 'X client ID'],
  ['constructor', undefined, 'Constructor'],
  ['', undefined, ''],
])('%s of %s reads "%s"', (name, catalog, label) => expect(secretLabel(name, catalog)).toBe(label));
