import type { SetupStep } from './catalog-entry.ts';

const CONSOLE = 'https://console.cloud.google.com';
const SCOPE_PREFIX = 'https://www.googleapis.com/auth/';

const GOOGLE_WORKSPACE_SCOPES = [
  'gmail.readonly',
  'gmail.compose',
  'drive.readonly',
  'drive.file',
  'documents.readonly',
  'documents',
  'spreadsheets.readonly',
  'spreadsheets',
  'calendar.calendarlist.readonly',
  'calendar.events.freebusy',
  'calendar.events.readonly',
].map((scope) => SCOPE_PREFIX + scope);

const BIGQUERY_SCOPE = `${SCOPE_PREFIX}bigquery`;

const WORKSPACE_APIS = ['gmail', 'drive', 'docs', 'sheets', 'calendar-json'];
const WORKSPACE_MCP_APIS = ['gmailmcp', 'drivemcp', 'docsmcp', 'sheetsmcp', 'calendarmcp'];

/** What differs between Google's services in the same six steps. */
interface GoogleProduct {
  readonly sharedClient: string;
  readonly apis: { readonly title: string; readonly body: string; readonly names: readonly string[] };
  readonly scopes: { readonly title: string; readonly body: string; readonly needed: readonly string[] };
}

const googleSteps =
  ({ sharedClient, apis, scopes }: GoogleProduct) =>
  (redirectUrl: string): SetupStep[] => [
    {
      title: 'Create a Google Cloud project',
      body: 'In the Google Cloud console, create a project for Corvelane, or pick one that you already have.',
      href: `${CONSOLE}/projectcreate`,
      callout: { tone: 'info', body: sharedClient },
    },
    {
      title: apis.title,
      body: apis.body,
      href: `${CONSOLE}/flows/enableapi?apiid=${apis.names.map((name) => `${name}.googleapis.com`).join(',')}`,
    },
    {
      title: 'Configure the OAuth consent screen',
      body: 'Enter an app name and a support email, and choose who can sign in: Internal for people in your organization, or External.',
      href: `${CONSOLE}/auth/overview`,
      callout: {
        tone: 'warning',
        body: 'With External, add your own account as a test user first. Otherwise sign-in fails while the app is unverified.',
      },
    },
    {
      title: scopes.title,
      body: scopes.body,
      href: `${CONSOLE}/auth/scopes`,
      copy: scopes.needed.join('\n'),
    },
    {
      title: 'Create an OAuth client',
      body: `Choose the type Web application, and add this address as an authorized redirect URI: ${redirectUrl}`,
      href: `${CONSOLE}/auth/clients/create`,
      copy: redirectUrl,
    },
    {
      title: 'Copy the client ID and secret',
      body: 'Paste both into the fields below, then select Connect and approve access in your browser.',
    },
  ];

export const googleWorkspaceSteps = googleSteps({
  sharedClient:
    'One Google Cloud client serves all five Google tiles: Drive, Gmail, Calendar, Docs, and Sheets. Set it up once and use the same client ID and secret for each.',
  apis: {
    title: 'Enable the Workspace and MCP APIs',
    body: 'The link enables the Gmail, Drive, Docs, Sheets, and Calendar APIs and the MCP API of each, ten in all, at once.',
    names: [...WORKSPACE_APIS, ...WORKSPACE_MCP_APIS],
  },
  scopes: {
    title: 'Add the required scopes',
    body: 'Under Data access, select Add or remove scopes, paste these into the box for manual entry, then select Add to Table and Update.',
    needed: GOOGLE_WORKSPACE_SCOPES,
  },
});

export const bigQuerySteps = googleSteps({
  sharedClient:
    'Already set up a client for the Google tiles? It also serves BigQuery once you add the scope below to it.',
  apis: {
    title: 'Enable the BigQuery API',
    body: 'The link enables the BigQuery API, which also turns on the BigQuery remote MCP server.',
    names: ['bigquery'],
  },
  scopes: {
    title: 'Add the required scope',
    body: 'Under Data access, select Add or remove scopes, paste this into the box for manual entry, then select Add to Table and Update.',
    needed: [BIGQUERY_SCOPE],
  },
});
