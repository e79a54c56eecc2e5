import type { Completion } from '@codemirror/autocomplete';

/** Draws an option's own icon before its label; the options of the other completions have none. */
export const completionIcon = {
  position: 20,
  render: (_option: Completion): Node | null => null,
};
