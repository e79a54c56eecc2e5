// What ties this device and the person's own folder to their account.
import { strictRecord, z } from '../../util/schema.ts';
import { WorkspaceId } from '../vocabulary.ts';

/** The address schemes through which the account site hands a sign-in back to the application. */
export const DESKTOP_SCHEME = 'corvelane';
export const DESKTOP_DEV_SCHEME = 'corvelane-dev';

/** Shared with others, or holding a person's own folder. */
export const WorkspaceKind = z.enum(['shared', 'personal']);
export type WorkspaceKind = z.infer<typeof WorkspaceKind>;
export const PERSONAL_ROOT_FOLDER_NAMES = ['Agents', 'Skills', 'Integrations'] as const;

/** Names the cloud workspace that holds the signed-in person's own folder. */
export const PersonalFolder = strictRecord({ workspaceId: WorkspaceId });
export type PersonalFolder = z.infer<typeof PersonalFolder>;
