import { OWN_RUNTIME, SERVERS_PLACEHOLDER } from '@corvelane/protocol/model/connectors/own-programs';
import type { CatalogEntry } from './catalog-entry.ts';
import { mcpUrlSteps, pasteBelowSteps, saveStep } from './common-steps.ts';
import { MICROSOFT_365_STEPS, MS365_ENABLED_TOOLS } from './microsoft-365.ts';

type KeyService = Omit<CatalogEntry, 'auth' | 'status' | 'capabilities'>;

const SERVICES: readonly KeyService[] = [
  {
    id: 'intercom',
    name: 'Intercom',
    category: 'CRM & sales',
    blurb: 'Customer messaging',
    transport: 'http',
    url: 'https://mcp.intercom.com/mcp',
    secrets: ['INTERCOM_TOKEN'],
    headers: { Authorization: 'Bearer ${INTERCOM_TOKEN}' },
    setup: [
      {
        title: 'Create an app',
        body: "Create an app in Intercom's Developer Hub. Its access token stands under Configure, then Authentication.",
        href: 'https://app.intercom.com/a/developer-signup',
      },
      ...pasteBelowSteps('the access token'),
    ],
    logo: { iconify: 'intercom-icon', hex: '1F8DED' },
    sourceUrl: 'https://developers.intercom.com/docs/guides/mcp',
  },
  {
    id: 'snowflake',
    name: 'Snowflake',
    category: 'Data & analytics',
    blurb: 'Data warehouse and SQL queries',
    transport: 'http',
    url: '${MCP_URL}',
    secrets: ['MCP_URL', 'PAT'],
    headers: { Authorization: 'Bearer ${PAT}' },
    setup: [
      {
        title: 'Create the MCP server',
        body: 'In Snowflake, run CREATE MCP SERVER with the tools that your agents may use.',
        href: 'https://docs.snowflake.com/en/user-guide/snowflake-cortex/cortex-agents-mcp',
      },
      {
        title: 'Copy the server URL',
        body: "It is made of your account's address and the server's place, as in https://ACCOUNT.snowflakecomputing.com/api/v2/databases/DATABASE/schemas/SCHEMA/mcp-servers/NAME. Paste it into the MCP URL field below.",
      },
      {
        title: 'Create a Programmatic Access Token',
        body: "In Snowsight, open your profile's settings, then Authentication, and generate a token for a role that may use the server. Paste it into the PAT field below.",
        href: 'https://docs.snowflake.com/en/user-guide/programmatic-access-tokens',
      },
      saveStep(),
    ],
    logo: { iconify: 'snowflake-icon', hex: '29B5E8' },
    sourceUrl: 'https://docs.snowflake.com/en/user-guide/snowflake-cortex/cortex-agents-mcp',
  },
  {
    id: 'databricks',
    name: 'Databricks',
    category: 'Data & analytics',
    blurb: 'Data engineering and machine learning (Public Preview).',
    transport: 'http',
    url: '${MCP_URL}',
    secrets: ['MCP_URL', 'PAT'],
    headers: { Authorization: 'Bearer ${PAT}' },
    setup: [
      {
        title: 'Copy your managed MCP server URL',
        body: 'In your workspace, open Agents, then MCP Servers, and copy the URL of the server to use. Paste it into the MCP URL field below.',
        href: 'https://docs.databricks.com/aws/en/generative-ai/mcp/managed-mcp',
      },
      {
        title: 'Generate a personal access token',
        body: "In your workspace's settings, open Developer, then Access tokens, and generate a token. Paste it into the PAT field below.",
        href: 'https://docs.databricks.com/aws/en/dev-tools/auth/pat',
      },
      saveStep(),
    ],
    logo: { iconify: 'databricks-icon', hex: 'FF3621' },
    sourceUrl: 'https://docs.databricks.com/aws/en/generative-ai/mcp/managed-mcp',
  },
  {
    id: 'x',
    name: 'X',
    category: 'Marketing & social',
    blurb: 'Posts and threads',
    transport: 'http',
    url: 'https://api.x.com/mcp',
    secrets: ['X_BEARER_TOKEN'],
    headers: { Authorization: 'Bearer ${X_BEARER_TOKEN}' },
    setup: [
      {
        title: 'Create a developer app',
        body: "Create an app in X's developer console. Its Bearer Token stands under Keys and tokens.",
        href: 'https://console.x.com/',
        callout: {
          tone: 'warning',
          body: "Read-only: this can't post or act as you. X's API also needs a paid tier (Pay-per-use or higher) before it works.",
        },
      },
      ...pasteBelowSteps('the Bearer Token'),
    ],
    logo: { iconify: 'x', hex: '000000' },
    sourceUrl: 'https://docs.x.com/',
  },
  {
    id: 'microsoft-365-teams',
    name: 'Microsoft 365 & Teams',
    category: 'Communication',
    blurb: 'Email, files, and team chat',
    transport: 'stdio',
    command: 'npx',
    args: ['-y', '@softeria/ms-365-mcp-server@0.148.0', '--org-mode', '--enabled-tools', MS365_ENABLED_TOOLS],
    env: { MS365_MCP_CLIENT_ID: '${MS365_MCP_CLIENT_ID}', MS365_MCP_TENANT_ID: '${MS365_MCP_TENANT_ID}' },
    secrets: ['MS365_MCP_CLIENT_ID', 'MS365_MCP_TENANT_ID'],
    signIn: {
      start: 'login',
      check: 'verify-login',
      hide: ['logout', 'list-accounts', 'select-account', 'remove-account'],
    },
    setup: MICROSOFT_365_STEPS,
    logo: { iconify: 'microsoft-teams', hex: '5059C9' },
    sourceUrl: 'https://github.com/softeria/ms-365-mcp-server',
  },
  {
    id: 'discord',
    name: 'Discord',
    category: 'Communication',
    blurb: 'Community chat and voice',
    transport: 'stdio',
    command: OWN_RUNTIME,
    args: [`${SERVERS_PLACEHOLDER}/discord.ts`],
    env: { DISCORD_TOKEN: '${DISCORD_TOKEN}' },
    secrets: ['DISCORD_TOKEN'],
    setup: [
      {
        title: 'Create a Discord application',
        body: 'Select New Application and give it the name that your bot should have.',
        action: { label: 'Open the Developer Portal', href: 'https://discord.com/developers/applications' },
      },
      {
        title: 'Turn on Message Content Intent',
        body: 'It stands on the Bot tab. Without it the bot receives messages with empty text. Leave Server Members off: this server never lists members.',
      },
      {
        title: 'Copy the bot token',
        body: 'On the Bot tab, select Reset Token and paste the token into the field below. Discord shows it only once.',
      },
      {
        title: 'Invite the bot to your server',
        body: 'Do this before you connect. Under OAuth2, in the URL Generator, choose the scope bot and the permissions View Channels, Read Message History, Send Messages, Create Public Threads, and Add Reactions. Then open the generated URL and pick your server.',
      },
      { title: 'Save', body: 'Click Save. The bot signs in and its tools appear below.' },
    ],
    logo: { iconify: 'discord-icon', hex: '5865F2' },
    sourceUrl: 'https://discord.com/developers/docs/reference',
  },
  {
    id: 'telegram',
    name: 'Telegram',
    category: 'Communication',
    blurb: 'Group and channel messaging',
    transport: 'stdio',
    command: OWN_RUNTIME,
    args: [`${SERVERS_PLACEHOLDER}/telegram.ts`],
    env: { TELEGRAM_BOT_TOKEN: '${TELEGRAM_BOT_TOKEN}' },
    secrets: ['TELEGRAM_BOT_TOKEN'],
    setup: [
      {
        title: 'Create a bot with @BotFather',
        body: 'Send /newbot and answer with a name and a username. The reply holds the bot token.',
        action: { label: 'Open @BotFather', href: 'https://t.me/BotFather' },
      },
      ...pasteBelowSteps('the bot token'),
      {
        title: 'Add the bot to your chat',
        body: 'To let it read a group, first send /setprivacy to @BotFather and choose Disable: otherwise it sees only what is meant for it. Then add it to the group or channel, as an admin if it should post to a channel.',
        callout: {
          tone: 'info',
          body: 'The Telegram Bot API has no history: the bot can only read messages sent after it joined, and only in chats it was added to.',
        },
      },
    ],
    logo: { iconify: 'telegram', hex: '26A5E4' },
    sourceUrl: 'https://core.telegram.org/bots/api',
  },
  {
    id: 'zapier',
    name: 'Zapier',
    category: 'Automation',
    blurb: 'Actions in thousands of apps',
    transport: 'http',
    url: '${MCP_URL}',
    secrets: ['MCP_URL'],
    setup: mcpUrlSteps(
      'Zapier',
      'Sign in to Zapier MCP, create a server if you have none, and copy its unique MCP URL.',
      'https://mcp.zapier.com/',
    ),
    logo: { iconify: 'zapier-icon', hex: 'FF4F00' },
    sourceUrl: 'https://docs.zapier.com/mcp',
  },
  {
    id: 'make',
    name: 'Make',
    category: 'Automation',
    blurb: 'Your scenarios as tools',
    transport: 'sse',
    url: '${MCP_URL}',
    secrets: ['MCP_URL'],
    setup: mcpUrlSteps(
      'Make',
      "In your profile, under API access, generate an MCP token. Put it and your zone into the zone's address: https://ZONE.make.com/mcp/api/v1/u/TOKEN/sse",
      'https://developers.make.com/mcp-server',
    ),
    logo: { asset: 'assets/connectors/make.svg', hex: '6D00CC' },
    sourceUrl: 'https://developers.make.com/mcp-server',
  },
  {
    id: 'servicenow',
    name: 'ServiceNow',
    category: 'Dev tools',
    blurb: 'Incidents, requests, and workflows',
    transport: 'http',
    url: '${MCP_URL}',
    secrets: ['MCP_URL'],
    setup: mcpUrlSteps(
      'ServiceNow',
      "Open your instance's MCP Server Console, open a server record or create one, and copy its Server URL.",
      'https://www.servicenow.com/docs/',
    ),
    logo: { hex: '032D42' },
    sourceUrl: 'https://www.servicenow.com/docs/',
  },
];

/** The person pastes what the service needs; it stays in this computer's keychain. */
export const KEY_SERVICES: readonly CatalogEntry[] = SERVICES.map((service) => ({
  auth: 'api-key',
  status: 'ready',
  capabilities: ['tools'],
  ...service,
}));
