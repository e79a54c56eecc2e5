/** The languages of the interface; those that are not ready are shown, and cannot be chosen. */
export const LANGUAGES = [
  { code: 'en', label: 'English', ready: true },
  { code: 'de', label: 'Deutsch', ready: false },
  { code: 'es', label: 'Español', ready: false },
  { code: 'fr', label: 'Français', ready: false },
  { code: 'uk', label: 'Українська', ready: false },
  { code: 'ja', label: '日本語', ready: false },
] as const;
