import type { SetupStep } from './catalog-entry.ts';

export const signInStep = (name: string): SetupStep => ({
  title: `Sign in with ${name}`,
  body: 'Select Connect, then approve access in your browser.',
});

/** For a service that gives each person an address of their own. */
export const mcpUrlSteps = (name: string, body: string, link: string): SetupStep[] => [
  { title: `Get your ${name} MCP URL`, body, href: link },
  {
    title: 'Paste the server URL',
    body: "Paste it into the MCP URL field in Connect below and click Save. It connects and loads the tools, and it's stored only on this computer.",
  },
];

export const pasteBelowSteps = (what: string): SetupStep[] => [
  {
    title: 'Paste it below',
    body: `Paste ${what} into the field below and select Save. It's stored securely on this computer.`,
  },
];

export const saveStep = (): SetupStep => ({ title: 'Save', body: 'Select Save for each field.' });
