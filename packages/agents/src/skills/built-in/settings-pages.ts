import type { SettingsSectionId } from '@corvelane/protocol';

/** What a person finds on each page of the settings, by the labels that they see there. */
export const ON_SETTINGS_PAGE: Readonly<Record<SettingsSectionId, string>> = {
  account:
    'The e-mail address they are signed in with, "Sign in" or "Log out", and "Manage account". Also their profile: the name and role that agents read when they plan work.',
  appearance:
    'The theme: "Auto" follows the system, and there are light and dark ones. "Add theme…" imports one from a GitHub or GitLab address or a local folder, and "Adjust" changes the colours of the theme in use. The editor\'s "Text size", "Line width", "Line numbers", "Fold headings", "Fold lists", "Auto-pair brackets" and "Spellcheck", and the sidebar\'s "Folder lines".',
  providers:
    '"Default model", for agents that set none. One card for each provider (Corvelane AI, Anthropic, OpenAI, Google, Mistral, and "Custom endpoint" for any server that speaks the OpenAI interface, also one on this computer) with a "Use" switch, "Add a key", "Test" and "Remove"; the sliders button of a card chooses which of its models the workspace offers, and its "cloud key" row keeps a copy of the key for runs in the cloud. "Experimental" sets up the external agent programs Claude Agent, Codex and Grok Build on their vendors\' subscriptions. "Approved domains" lists the websites that agents may read without asking, and "Approved local addresses" the local programs that a file was allowed to reach.',
  integrations:
    'The catalog of outside services that agents can use, under "Connectors" and "MCP servers". It is a page of its own.',
  plugins:
    '"Install plugin…" takes a GitHub or GitLab address or a local folder. Each installed plugin shows its status, permissions and settings, a switch to enable it and a button to uninstall it.',
  usage:
    'What agents in this workspace used, by cost or by tokens, over 7, 30 or 90 days or the current month, by agent and by model.',
  files:
    '"Attachments" says where a file dropped into a page is saved: a subfolder beside the page, the same folder, one folder for the workspace, or the workspace root. "Deleted files" is "Move to the app trash" or "Delete permanently". On a synced workspace only an admin changes these.',
  storage:
    '"Move workspace…" moves the folder and restarts the application. "Back up now…" copies files, history and trash to a dated folder. "History retention" with "Compact now" removes applied and rejected history older than a number of days.',
  sync: 'The "Sync this workspace" button. Once the workspace is synced: "Sync now", pause and resume, "Disconnect", the "Activity log", and "Selective sync" with excluded folders and switches for images, audio, videos and PDFs. Also the personal folder.',
  search: 'How much of the workspace is indexed, and "Rebuild index".',
  import:
    '"Choose folder or .zip…" brings an Obsidian vault, a Logseq graph, a Notion export or a folder of notes into a folder of their choice, after a preview. It never changes the originals and skips pages that already exist.',
  workspaces:
    'Every workspace on this device and in the cloud, with "Add workspace…", "Open", "Rename", "Reveal in Finder", "Remove from list", "Sync this workspace…", "Disconnect", "Delete from cloud", and "Open on this device…" for one that is only in the cloud.',
  shortcuts: 'Every keyboard shortcut.',
  machine: 'The processor and memory that the application uses, live, by process.',
  privacy: 'The switches "Crash reports" and "Usage analytics", and the privacy policy.',
  diagnostics: '"Export…" writes a file of versions, page counts and index sizes to send with a problem report.',
  about:
    'The version and the open-source licences. "Reset…" returns to onboarding and forgets the open workspace and the stored API key, without touching any file.',
};
