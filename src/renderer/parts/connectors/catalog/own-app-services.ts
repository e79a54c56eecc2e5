import type { CatalogEntry, SetupStep } from './catalog-entry.ts';
import { bigQuerySteps, googleWorkspaceSteps } from './google-steps.ts';
import { slackSteps } from './slack-steps.ts';

type OwnAppService = Omit<CatalogEntry, 'transport' | 'auth' | 'status' | 'capabilities'>;

const pasteClientStep = (where: string): SetupStep => ({
  title: 'Paste the Client ID and Secret, then connect',
  body: `Copy both from ${where} into the fields below, then select Connect and approve access in your browser.`,
});

const hubSpotSteps = (redirectUrl: string): SetupStep[] => [
  {
    title: 'Create an MCP auth app',
    body: `In HubSpot, open Development, then MCP Auth Apps, and create an app with this Redirect URL: ${redirectUrl}`,
    href: 'https://developers.hubspot.com/mcp',
    copy: redirectUrl,
  },
  pasteClientStep("the app's page"),
];

const boxSteps = (redirectUrl: string): SetupStep[] => [
  {
    title: 'Create MCP integration credentials',
    body: 'In the Box Admin Console, an administrator opens Integrations, finds the Box MCP server, adds integration credentials, and enters this Redirect URI:',
    href: 'https://developer.box.com/guides/box-mcp/remote/',
    copy: redirectUrl,
  },
  pasteClientStep('the new credentials'),
];

const zoomSteps = (redirectUrl: string): SetupStep[] => [
  {
    title: 'Create a General app',
    body: 'In the Zoom App Marketplace, select Develop, then Build App, and create a General app. Copy its Client ID and Client Secret, and add this OAuth redirect URL:',
    href: 'https://developers.zoom.us/docs/integrations/create/',
    copy: redirectUrl,
  },
  pasteClientStep("the app's credentials"),
];

const SERVICES: readonly OwnAppService[] = [
  {
    id: 'slack',
    name: 'Slack',
    category: 'Communication',
    blurb: 'Channels, messages, and canvases',
    url: 'https://mcp.slack.com/mcp',
    setup: slackSteps,
    logo: { iconify: 'slack-icon', hex: '4A154B' },
    sourceUrl: 'https://docs.slack.dev/ai/mcp-server',
  },
  {
    id: 'google-drive',
    name: 'Google Drive',
    category: 'Docs & files',
    blurb: 'Files and folders',
    url: 'https://drivemcp.googleapis.com/mcp/v1',
    setup: googleWorkspaceSteps,
    logo: { iconify: 'google-drive', hex: '1967D2' },
    sourceUrl: 'https://developers.google.com/workspace/guides/configure-mcp-servers',
  },
  {
    id: 'gmail',
    name: 'Gmail',
    category: 'Communication',
    blurb: 'Email search and drafts',
    url: 'https://gmailmcp.googleapis.com/mcp/v1',
    setup: googleWorkspaceSteps,
    logo: { iconify: 'google-gmail', hex: 'EA4335' },
    sourceUrl: 'https://developers.google.com/workspace/guides/configure-mcp-servers',
  },
  {
    id: 'google-calendar',
    name: 'Google Calendar',
    category: 'Communication',
    blurb: 'Events and free time',
    url: 'https://calendarmcp.googleapis.com/mcp/v1',
    setup: googleWorkspaceSteps,
    logo: { iconify: 'google-calendar', hex: '4285F4' },
    sourceUrl: 'https://developers.google.com/workspace/guides/configure-mcp-servers',
  },
  {
    id: 'google-docs',
    name: 'Google Docs',
    category: 'Docs & files',
    blurb: 'Documents, to read and write',
    url: 'https://docsmcp.googleapis.com/mcp/v1',
    setup: googleWorkspaceSteps,
    logo: { asset: 'assets/connectors/google-docs.svg', hex: '4285F4' },
    sourceUrl: 'https://developers.google.com/workspace/guides/configure-mcp-servers',
  },
  {
    id: 'google-sheets',
    name: 'Google Sheets',
    category: 'Docs & files',
    blurb: 'Spreadsheets, to read and write',
    url: 'https://sheetsmcp.googleapis.com/mcp/v1',
    setup: googleWorkspaceSteps,
    logo: { asset: 'assets/connectors/google-sheets.svg', hex: '34A853' },
    sourceUrl: 'https://developers.google.com/workspace/guides/configure-mcp-servers',
  },
  {
    id: 'hubspot',
    name: 'HubSpot',
    category: 'CRM & sales',
    blurb: 'Contacts, companies, deals, and tickets',
    url: 'https://mcp.hubspot.com',
    setup: hubSpotSteps,
    logo: { asset: 'assets/connectors/hubspot.svg', hex: 'FF7A59' },
    sourceUrl: 'https://developers.hubspot.com/mcp',
  },
  {
    id: 'box',
    name: 'Box',
    category: 'Docs & files',
    blurb: 'Files, folders, and their contents',
    url: 'https://mcp.box.com',
    setup: boxSteps,
    logo: { asset: 'assets/connectors/box.svg', hex: '0061D5' },
    sourceUrl: 'https://developer.box.com/guides/box-mcp/remote/',
  },
  {
    id: 'zoom',
    name: 'Zoom',
    category: 'Communication',
    blurb: 'Meetings, recordings, and summaries',
    url: 'https://mcp.zoom.us/mcp/zoom/streamable',
    setup: zoomSteps,
    logo: { iconify: 'zoom-icon', hex: '0B5CFF' },
    sourceUrl: 'https://developers.zoom.us/docs/mcp/',
  },
  {
    id: 'bigquery',
    name: 'BigQuery',
    category: 'Data & analytics',
    blurb: 'Datasets, tables, and SQL queries',
    url: 'https://bigquery.googleapis.com/mcp',
    setup: bigQuerySteps,
    logo: { asset: 'assets/connectors/bigquery.svg', hex: '4285F4' },
    sourceUrl: 'https://cloud.google.com/bigquery/docs/use-bigquery-mcp',
  },
];

/** The person registers a client of their own with the service, and signs in with it. */
export const OWN_APP_SERVICES: readonly CatalogEntry[] = SERVICES.map((service) => ({
  transport: 'http',
  auth: 'own-app',
  status: 'ready',
  capabilities: ['tools'],
  ...service,
}));
