import { accountPart } from './account/account-part.ts';
import { cloudPart } from './account/cloud-part.ts';
import { connectorsPart } from './connectors/connectors-part.ts';
import { diagnosticsPart } from './diagnostics/diagnostics-part.ts';
import { enginePart } from './engine/engine-part.ts';
import { filePart } from './files/file-part.ts';
import { pickerPart } from './files/picker-part.ts';
import { keptTextsPart } from './kept-texts/kept-texts-part.ts';
import { linkPreviewPart } from './link-preview/link-preview-part.ts';
import { menuPart } from './menu/menu-part.ts';
import { pluginPart } from './plugins/plugin-part.ts';
import { providerPart } from './secrets/provider-part.ts';
import { schemePart } from './schemes/scheme-part.ts';
import type { Shell, ShellPart } from './shell.ts';
import { appPart } from './start/app-part.ts';
import { telemetryPart } from './telemetry/telemetry-part.ts';
import { updatePart } from './updates/update-part.ts';
import { windowPart } from './window/window-part.ts';
import { personalFolderPart } from './workspace/personal-folder-part.ts';
import { workspaceParts } from './workspace/workspace-parts.ts';

/** All that the shell does, in order: where two keep the same thing for the engine, the later one counts. */
export const shellParts = (shell: Shell): ShellPart[] => [
  appPart(shell),
  windowPart(shell),
  enginePart(shell),
  providerPart(shell),
  accountPart(shell),
  cloudPart(shell),
  connectorsPart(shell),
  filePart(shell),
  pickerPart(),
  personalFolderPart(shell),
  pluginPart(shell),
  menuPart(shell),
  schemePart(shell),
  linkPreviewPart(),
  keptTextsPart(shell),
  ...workspaceParts(shell),
  telemetryPart(shell),
  diagnosticsPart(shell),
  updatePart(),
];
