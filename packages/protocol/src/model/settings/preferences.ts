// The preferences that the workspace's settings file and the settings kept in the account have in common.
import { record, strictRecord, z } from '../../util/schema.ts';

export const ThemeMode = z.enum(['light', 'dark', 'system']);
export type ThemeMode = z.infer<typeof ThemeMode>;

/** In pixels. */
export const EditorFontSize = z.int().min(12).max(24);
export type EditorFontSize = z.infer<typeof EditorFontSize>;

export const EditorLineWidth = z.enum(['narrow', 'normal', 'wide']);
export type EditorLineWidth = z.infer<typeof EditorLineWidth>;

/** Whether deleted items go to the workspace's trash. */
export const TrashBehaviour = z.enum(['trash', 'permanent']);
export type TrashBehaviour = z.infer<typeof TrashBehaviour>;
export const DEFAULT_TRASH_BEHAVIOUR: TrashBehaviour = 'trash';

/**
 * Where a page's pasted or dropped attachment goes: a folder beside the page, the page's own folder, one fixed folder
 * of the workspace, or the top of the workspace.
 */
export const AttachmentLocation = z.enum(['subfolder', 'same', 'folder', 'root']);
export type AttachmentLocation = z.infer<typeof AttachmentLocation>;

/** The attachment rule as it travels between devices and the account. */
export const FilesAndLinks = strictRecord({
  attachmentLocation: AttachmentLocation,
  attachmentPath: z.string().min(1),
});
export type FilesAndLinks = z.infer<typeof FilesAndLinks>;

/** What belongs to the person of the built-in assistant; its instructions ship with the application. */
export const AssistantSettings = record({
  /** A model reference, or nothing for the workspace's default model. */
  model: z.string(),
  /** Whether the assistant applies its changes directly or only proposes them. */
  trusted: z.boolean(),
  /** The cost cap of one run. */
  budgetUsd: z.number().min(0).optional(),
  monthlyBudgetUsd: z.number().min(0).optional(),
  maxSteps: z.int().min(1).optional(),
  timeoutMinutes: z.number().positive().optional(),
  /** Memory tools are on unless this is false. */
  memory: z.boolean().optional(),
});
export type AssistantSettings = z.infer<typeof AssistantSettings>;

export const UNSET_ASSISTANT_SETTINGS: Readonly<AssistantSettings> = { model: '', trusted: false };
