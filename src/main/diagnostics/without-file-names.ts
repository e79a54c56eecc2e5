import { homedir } from 'node:os';
import { scrubText } from '@corvelane/shared/scrub-paths';
import type { Shell } from '../shell.ts';

/** Windows load the person's files from such addresses. */
const FILE_ADDRESS = /(\.cvl-(?:asset|attachment)\.localhost:\d+\/)[^\s"'`<>)]+/g;

/** A part of the log as it may leave this computer: without the places of the person's folders and what lies in them. */
export const withoutFileNames = (
  text: string,
  { workspace, personalRoot }: Pick<Shell, 'workspace' | 'personalRoot'>,
) =>
  scrubText(text.replace(FILE_ADDRESS, '$1<workspace file>'), {
    home: homedir(),
    workspaceRoots: [personalRoot, workspace.path ?? []].flat(),
  });
