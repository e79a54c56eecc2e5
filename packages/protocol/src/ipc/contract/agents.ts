import { attachmentOverMaxBytes, MAX_ATTACHMENTS, maxBytesFor } from '../../model/threads/attachment-limits.ts';
import { DocumentPath, FilePath } from '../../model/paths/path-records.ts';
import { Persona, PersonaFrontmatter, PersonaTools, Routine } from '../../model/agents/personas.ts';
import { AssistantSettings } from '../../model/settings/preferences.ts';
import { AgentRun } from '../../model/threads/runs.ts';
import { ConnectorGrantMode } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { AttachmentUpload } from '../shared-fields.ts';
import { Nothing, Texts } from './fields.ts';

const MAX_CONTEXT_PATHS = 20;

const ChatAttachment = AttachmentUpload.superRefine(({ name, bytes }, context) => {
  if (bytes.byteLength > maxBytesFor(name)) context.addIssue(attachmentOverMaxBytes(name));
});

/** Null removes a budget or the routine, and brings back the application's own limit, icon or colour. */
const AgentPatch = record({
  role: z.string(),
  icon: z.string().nullable(),
  color: PersonaFrontmatter.shape.color.unwrap().nullable(),
  trusted: z.boolean(),
  active: z.boolean(),
  memory: z.boolean(),
  tools: PersonaTools,
  collaborators: Texts,
  connectors: z.record(z.string(), ConnectorGrantMode),
  model: z.string(),
  spaces: Texts,
  budgetUsd: z.number().positive().nullable(),
  monthlyBudgetUsd: z.number().positive().nullable(),
  maxSteps: z.int().positive().nullable(),
  timeoutMinutes: z.number().positive().nullable(),
  routine: Routine.nullable(),
  instructions: z.string(),
  skills: Texts,
}).partial();

export const agentMethods = {
  /** Agents whose id is reserved or taken are named apart, so that no page disappears without a word. */
  'agent.list': method(
    Nothing,
    record({ personas: z.array(Persona), shadowed: Texts.default([]), duplicated: Texts.default([]) }),
  ),
  /** Runs one turn, and answers when it has ended. */
  'agent.run': method(
    record({
      agentId: z.string(),
      prompt: z.string(),
      /** Absent: a new conversation. */
      threadId: z.string().optional(),
      contextPaths: z.array(DocumentPath).max(MAX_CONTEXT_PATHS).optional(),
      attachments: z.array(ChatAttachment).max(MAX_ATTACHMENTS).optional(),
      /** The file open in the editor, which the model is told of but the stored message is not. */
      openPath: FilePath.optional(),
      /** What the conversation keeps from now on; absent leaves it as it is. The empty text lets go of the model. */
      modelRef: z.string().optional(),
      connectorsOff: Texts.optional(),
      webOff: z.boolean().optional(),
      /** Null takes the fence away; an empty list closes every folder. */
      scopeFolders: Texts.nullable().optional(),
    }),
    record({ run: AgentRun, responseText: z.string() }),
  ),
  /** `began`: the same fields before the person changed them, so that what others have added since stays. */
  'agent.update': method(
    record({ agentId: z.string(), patch: AgentPatch, began: AgentPatch.optional() }),
    record({ persona: Persona }),
  ),
  'assistant.settings': method(Nothing, record({ settings: AssistantSettings })),
  /** Takes over how the person set the assistant up on another device. */
  'assistant.adopt': method(record({ settings: AssistantSettings }), record({ changed: z.boolean() })),
};
