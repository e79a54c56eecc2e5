export type OnboardingStep =
  | 'welcome'
  | 'folder'
  | 'profile'
  | 'tourData'
  | 'tourAgents'
  | 'tourTasks'
  | 'start'
  | 'import'
  | 'account'
  | 'provider';

/** How the workspace begins. */
export type StartChoice = 'notes' | 'empty';

const FIRST = ['welcome', 'folder', 'profile', 'tourData', 'tourAgents', 'tourTasks', 'start'] as const;

/** The way through the first start, as far as it is known. */
export const stepsOf = (start: StartChoice | null, withAccount: boolean): OnboardingStep[] => [
  ...FIRST,
  ...(start === 'notes' ? (['import'] as const) : []),
  ...(withAccount ? (['account'] as const) : []),
  'provider',
];

/** Steps without the button that leads on have their own. */
export const WITHOUT_BUTTON: ReadonlySet<OnboardingStep> = new Set(['welcome', 'start', 'account']);

export const BUSY_LABELS: Readonly<Partial<Record<OnboardingStep, string>>> = {
  folder: 'Opening your workspace…',
  import: 'Importing…',
  provider: 'Setting up your workspace…',
};
