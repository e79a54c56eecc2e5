export type OnboardingStep =
  | 'welcome'
  | 'folder'
  | 'profile'
  | 'tourData'
  | 'tourAgents'
  | 'tourTasks'
  | 'start'
  | 'templates'
  | 'import'
  | 'account'
  | 'provider'
  | 'problem';

/** How the workspace begins. */
export type StartChoice = 'template' | 'notes' | 'empty';

const FIRST = ['welcome', 'folder', 'profile', 'tourData', 'tourAgents', 'tourTasks', 'start'] as const;

/** The way through the first start, as far as it is known. A problem is shown after its end. */
export const stepsOf = (start: StartChoice | null, withAccount: boolean): OnboardingStep[] => [
  ...FIRST,
  ...(start === 'template' ? (['templates'] as const) : []),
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
