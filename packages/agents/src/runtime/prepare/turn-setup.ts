import type { ConnectorTools } from '../../connectors/turn-connectors.ts';
import type { ProviderProfile } from '../../models/profiles.ts';
import type { SystemPromptParts } from '../../prompt/system-prompt.ts';
import type { LoadedSkill } from '../../skills/loaded-skill.ts';
import type { ToolContext } from '../../tools/context.ts';
import type { FileSource } from '../attachments/turn-file.ts';
import type { ToolSetOptions } from '../calls/tool-set-options.ts';
import type { ApprovalDecision } from '../turn/turn-params.ts';
import type { ConnectorsOfTurn } from './connectors.ts';
import type { Switches } from './conversation-choices.ts';
import type { LoadedTools } from './loaded-tools.ts';

/** Everything that is settled before a turn talks to its model or its agent program. */
export interface TurnSetup {
  readonly context: ToolContext;
  readonly toolOptions: ToolSetOptions;
  readonly prompt: SystemPromptParts;
  readonly skills: readonly LoadedSkill[];
  readonly connectors: ConnectorsOfTurn;
  readonly connectorTools: ConnectorTools;
  readonly loadedTools: LoadedTools;
  readonly switches: Switches;
  readonly files: FileSource;
  readonly profile: ProviderProfile | null;
  readonly decisions: readonly ApprovalDecision[];
  /** The turn brings nothing new from the person: it takes up answers, or goes on where the last one ended. */
  readonly continuing: boolean;
  /** What the last run of the same recurring work came to. */
  readonly previousRun: string;
  readonly signal: AbortSignal;
}
