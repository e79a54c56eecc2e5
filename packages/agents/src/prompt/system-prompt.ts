import type { ProjectRole, RunTrigger } from '@corvelane/protocol';
import { toolFamilyOn, type Persona } from '@corvelane/protocol/model/agents/personas';
import { BUILDER_RULE, buildsAgents } from './builder-rule.ts';
import { memoryBlock, type RememberedLine } from './memory-block.ts';
import { PROJECT_ROLE_SECTIONS } from './project-roles.ts';
import { ARTIFACT_AFFORDANCE, editRules, WEB_RULE, WORKSPACE_RULES } from './workspace-rules.ts';

export interface SystemPromptParts {
  readonly core: string;
  /** Empty for none. */
  readonly memory: string;
}

export interface PromptOptions {
  /** Not given to a sub-agent, which has no part of its own in the project. */
  readonly projectRole?: ProjectRole | undefined;
  readonly trigger?: RunTrigger | undefined;
  readonly inProject: boolean;
}

/** Who the model is and how to behave here. Without memories the block is left out, not shown as empty. */
export function systemPromptParts(
  persona: Pick<Persona, 'id' | 'instructions' | 'tools'>,
  memories: readonly RememberedLine[] | undefined,
  { projectRole, trigger, inProject }: PromptOptions,
): SystemPromptParts {
  const reviewing = projectRole === 'review';
  const writes = toolFamilyOn(persona, 'write') && !reviewing;
  const rules = [
    WORKSPACE_RULES,
    ...(writes ? editRules(toolFamilyOn(persona, 'read')) : []),
    ...(writes && toolFamilyOn(persona, 'artifacts') ? [ARTIFACT_AFFORDANCE] : []),
    WEB_RULE,
  ].join('\n');
  const sections = [
    `${persona.instructions.trim()}\n\n${rules}`,
    projectRole && PROJECT_ROLE_SECTIONS[projectRole],
    buildsAgents({ personaId: persona.id, trigger, inProject }) && BUILDER_RULE,
  ];
  return {
    core: sections.filter(Boolean).join('\n\n'),
    memory: memories ? memoryBlock(memories, !reviewing) : '',
  };
}
