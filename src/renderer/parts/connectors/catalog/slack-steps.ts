import type { SetupStep } from './catalog-entry.ts';

const SLACK_USER_SCOPES = [
  'search:read.public',
  'search:read.private',
  'search:read.mpim',
  'search:read.im',
  'search:read.files',
  'files:read',
  'emoji:read',
  'search:read.users',
  'chat:write',
  'channels:history',
  'groups:history',
  'mpim:history',
  'im:history',
  'channels:write',
  'groups:write',
  'im:write',
  'mpim:write',
  'reactions:write',
  'canvases:read',
  'canvases:write',
  'users:read',
  'users:read.email',
  'channels:read',
  'groups:read',
  'mpim:read',
];

/** Describes the person's own app, so that Slack has nothing left to ask. */
const slackManifest = (redirectUrl: string) => ({
  display_information: { name: 'corvelane-mcp', description: 'MCP client access to Slack' },
  oauth_config: { redirect_urls: [redirectUrl], scopes: { user: SLACK_USER_SCOPES } },
  settings: { is_mcp_enabled: true },
});

const slackManifestText = (redirectUrl: string): string => JSON.stringify(slackManifest(redirectUrl), null, 2);

const slackCreateAppLink = (redirectUrl: string): string =>
  `https://api.slack.com/apps?new_app=1&manifest_json=${encodeURIComponent(JSON.stringify(slackManifest(redirectUrl)))}`;

export const slackSteps = (redirectUrl: string): SetupStep[] => [
  {
    title: 'Create the app from a manifest',
    body: 'This opens Slack with everything filled in: the scopes, the redirect address, and MCP switched on. Pick your workspace, review the summary, and select Create.',
    action: { label: 'Create the app in Slack', href: slackCreateAppLink(redirectUrl) },
    callout: {
      tone: 'warning',
      body: "Choose the workspace carefully. Slack won't let you move the app to a different one later.",
    },
    fallback: {
      summary: 'Prefer to paste it yourself?',
      body: 'In Slack, choose Create New App → From a manifest, pick your workspace, and paste this:',
      copy: slackManifestText(redirectUrl),
    },
  },
  {
    title: 'Install to your workspace',
    body: "In the app's settings, open OAuth & Permissions, select Install to Workspace, and then Allow.",
  },
  {
    title: 'Paste the Client ID and Secret, then connect',
    body: 'Open Basic Information, copy the Client ID and Client Secret into the fields below, then select Connect and approve access in your browser.',
  },
];
