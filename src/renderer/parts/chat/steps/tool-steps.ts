import { isObject, ownEntry, textField, z } from '@corvelane/protocol';
import { splitPrefixedToolName } from '@corvelane/protocol/model/connectors/connector-tool-names';
import {
  SHOW_SETTINGS_TOOL,
  type SettingsSectionId,
  ShownSettings,
} from '@corvelane/protocol/model/settings/settings-sections';
import { parsedJson } from './parsed-json.ts';
import type { ToolItem } from '../transcript/transcript-model.ts';

// How a tool call reads among the steps of a reply: "Reading Launch/Plan.md".

const TOOL_STEPS: Readonly<Record<string, readonly [label: string, icon: string]>> = {
  read_file: ['Reading', 'lucideFileText'],
  write_file: ['Writing', 'lucidePencil'],
  edit_file: ['Editing', 'lucidePencil'],
  delete_file: ['Deleting', 'lucideTrash2'],
  move: ['Moving', 'lucideCornerDownRight'],
  create_folder: ['Creating a folder', 'lucideFolderPlus'],
  search_workspace: ['Searching the workspace', 'lucideSearch'],
  list_files: ['Listing files', 'lucideList'],
  list_tags: ['Reading the tag list', 'lucideTag'],
  read_history: ['Reading page history', 'lucideHistory'],
  read_memory: ['Reading its memory', 'lucideBookmark'],
  write_memory: ['Noting something to remember', 'lucideBookmark'],
  edit_memory: ['Correcting a memory', 'lucideBookmark'],
  forget_memory: ['Forgetting something', 'lucideBookmark'],
  read_url: ['Reading a web page', 'lucideGlobe'],
  web_search: ['Searching the web', 'lucideGlobe'],
  google_search: ['Searching the web', 'lucideGlobe'],
  'server:GOOGLE_SEARCH_WEB': ['Searching the web', 'lucideGlobe'],
  skill: ['Loading a skill', 'lucideBookOpen'],
  bash: ['Running a script', 'lucideTerminal'],
  create_task: ['Handing off a task', 'lucideListTodo'],
  follow_up: ['Setting a follow-up', 'lucideAlarmClock'],
  cancel_follow_ups: ['Cancelling follow-ups', 'lucideAlarmClockOff'],
  ask_user: ['Asking you', 'lucideCircleHelp'],
  show_settings: ['Pointing to a setting', 'lucideSettings'],
  read_canvas: ['Reading a canvas', 'lucideFileText'],
  edit_canvas: ['Editing a canvas', 'lucidePencil'],
};

/** By the kind of step that an agent program of another maker reports. */
const EXTERNAL_LABELS: Readonly<Record<string, string>> = {
  read: 'Reading',
  edit: 'Editing',
  delete: 'Deleting',
  move: 'Moving',
  search: 'Searching',
  execute: 'Running a command',
  think: 'Thinking',
  fetch: 'Reading a web page',
  switch_mode: 'Switching mode',
  other: 'Working',
};
const EXTERNAL_TOOL_PREFIX = 'external:';
const EXTERNAL_TITLE_MAX = 80;

const isExternal = (name: string): boolean => name.startsWith(EXTERNAL_TOOL_PREFIX);

/** A connector's display name by what the names of its tools begin with. */
type ConnectorNameOf = (slug: string) => string | undefined;

export function toolStepLabel(tool: ToolItem, connectorNameOf: ConnectorNameOf): string {
  const { name } = tool;
  if (isExternal(name)) return externalLabel(tool);
  const connector = splitPrefixedToolName(name);
  if (connector) return `Using ${connectorNameOf(connector.slug) ?? connector.slug}`;
  const action = webSearchAction(tool)?.type;
  if (action === 'openPage') return 'Reading a web page';
  if (action === 'findInPage') return 'Searching a web page';
  return ownEntry(TOOL_STEPS, name)?.[0] ?? humanized(name);
}

function externalLabel({ name, input }: ToolItem): string {
  const title = textField(parsedJson(input), 'title')?.trim();
  if (title) return title.length > EXTERNAL_TITLE_MAX ? `${title.slice(0, EXTERNAL_TITLE_MAX - 1)}…` : title;
  return ownEntry(EXTERNAL_LABELS, name.slice(EXTERNAL_TOOL_PREFIX.length)) ?? 'Working';
}

function humanized(name: string): string {
  const words = name.split('_').filter(Boolean).join(' ');
  return words ? words[0]!.toUpperCase() + words.slice(1) : name;
}

export function toolStepIcon(name: string): string {
  return isExternal(name) ? 'lucideBot' : (ownEntry(TOOL_STEPS, name)?.[1] ?? 'lucideWrench');
}

const TARGET_FIELDS = ['path', 'from', 'url', 'query', 'key', 'prefix'];

/** What the step works on, beside its label; empty when the label says it all. */
export function toolStepTarget(tool: ToolItem): string {
  if (isExternal(tool.name) || splitPrefixedToolName(tool.name)) return '';
  const input = parsedJson(tool.input);
  const named = TARGET_FIELDS.map((field) => textField(input, field)).find(Boolean);
  if (named) return named;
  const { query, queries, pattern, url } = webSearchAction(tool) ?? {};
  return query ?? queries?.[0] ?? pattern ?? url ?? '';
}

/** What a vendor's own search did; it also opens pages and looks through them. */
const WebSearch = z.object({
  action: z.object({
    type: z.string(),
    query: z.string().optional(),
    queries: z.array(z.string()).optional(),
    url: z.string().nullish(),
    pattern: z.string().nullish(),
  }),
});

function webSearchAction({ name, output }: ToolItem): z.infer<typeof WebSearch>['action'] | undefined {
  return name === 'web_search' && output ? WebSearch.safeParse(parsedJson(output)).data?.action : undefined;
}

export const hasInput = ({ input }: ToolItem): boolean => !['', '{}'].includes(input.trim());

/** The page of the settings that the step pointed the person to. */
export function shownSettingsSection({ name, state, output }: ToolItem): SettingsSectionId | null {
  if (name !== SHOW_SETTINGS_TOOL || state !== 'done') return null;
  const answer = parsedJson(output);
  return (isObject(answer) && ShownSettings.safeParse(answer).data?.section) || null;
}
