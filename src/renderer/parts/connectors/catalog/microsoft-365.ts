import type { SetupStep } from './catalog-entry.ts';

/** Of the many tools of the package, those for mail, calendar, Teams and files. */
const TOOL_NAMES =
  'list-mail-folders list-mail-messages list-mail-folder-messages get-mail-message list-mail-attachments send-mail create-draft-email send-draft-message reply-mail-message reply-all-mail-message forward-mail-message list-calendars list-calendar-events list-calendar-event-instances get-calendar-event get-calendar-view create-calendar-event update-calendar-event delete-calendar-event accept-calendar-event decline-calendar-event tentatively-accept-calendar-event find-meeting-times get-schedule list-chats create-chat get-chat list-chat-members list-chat-messages get-chat-message list-chat-message-replies send-chat-message reply-to-chat-message set-chat-message-reaction list-joined-teams get-team list-team-channels get-team-channel list-channel-messages get-channel-message list-channel-message-replies send-channel-message reply-to-channel-message set-channel-message-reaction list-drives get-drive-root-item get-drive-item list-folder-files search-onedrive-files get-download-url download-bytes search-sharepoint-sites get-sharepoint-site get-sharepoint-site-by-path list-sharepoint-site-drives list-sharepoint-site-items get-current-user search-query parse-teams-url';

export const MS365_ENABLED_TOOLS = `^(${TOOL_NAMES.replaceAll(' ', '|')})$`;

const MS365_GRAPH_PERMISSIONS =
  'Calendars.Read.Shared Calendars.ReadWrite Channel.ReadBasic.All ChannelMessage.Read.All ChannelMessage.Send Chat.Create Chat.ReadWrite ChatMember.Read ChatMessage.Read ChatMessage.Send Files.Read Files.Read.All Mail.ReadWrite Mail.Send People.Read Sites.Read.All Team.ReadBasic.All User.Read';

export const MICROSOFT_365_STEPS: readonly SetupStep[] = [
  {
    title: 'Check that Node.js is installed',
    body: 'Any version from 18 on will do. The Microsoft 365 server is a package that Node.js fetches on the first run.',
    href: 'https://nodejs.org/',
  },
  {
    title: 'Register an app in Microsoft Entra',
    body: 'Under App registrations, register a new application. Then note its Application (client) ID and its Directory (tenant) ID.',
    action: {
      label: 'Open the Azure portal',
      href: 'https://portal.azure.com/#view/Microsoft_AAD_RegisteredApps/ApplicationsListBlade',
    },
    callout: {
      tone: 'warning',
      body: 'On the app\'s Authentication page, set "Allow public client flows" to Yes. Signing in uses a device code, which needs it.',
    },
  },
  {
    title: 'Add the Microsoft Graph permissions',
    body: 'Under API permissions, add these as delegated permissions of Microsoft Graph, then grant admin consent.',
    copy: MS365_GRAPH_PERMISSIONS,
  },
  {
    title: 'Paste the two ids below',
    body: 'Paste the client ID and the tenant ID into their fields and save each. They stay on this computer.',
  },
  {
    title: 'Sign in to Microsoft',
    body: 'Select Sign in. The first run downloads the server, then a code and a link show in the panel, which finishes by itself once you have signed in. Only work or school accounts get the Teams and SharePoint tools.',
    callout: { tone: 'info', body: 'Includes mail, calendar, Teams, OneDrive, and SharePoint tools.' },
  },
];
