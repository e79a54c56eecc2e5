// What a conversation leaves waiting for the person: questions, and work that an agent proposes to hand on. None of it
// is kept apart from the transcript; decisions are messages too, so devices that decide at the same time still agree.
import { isObject, textField, type ThreadMessage } from '@corvelane/protocol';
import { splitPrefixedToolName } from '@corvelane/protocol/model/connectors/connector-tool-names';
import { namesNonPublicAddress } from '@corvelane/protocol/model/network/addresses';
import { domainOf } from '@corvelane/protocol/model/network/domains';
import {
  AgentAction,
  DispatchOutcome,
  type DispatchedAction,
  type PendingAction,
  type PendingQuestion,
} from '@corvelane/protocol/model/threads/run-actions';
import { storedToolName } from '../threads/messages/messages.ts';
import { presentTime } from './times.ts';
import { warningsFor, type ReviewContext } from './warnings.ts';

export const ASK_USER_TOOL = 'ask_user';
export const READ_URL_TOOL = 'read_url';

/** The tools that hand work to other agents. */
const DISPATCH_TOOLS: ReadonlyMap<string, AgentAction['type']> = new Map([['create_task', 'CREATE_TASK']]);

const EPOCH = new Date(0).toISOString();

export interface ConversationActions {
  pending: PendingAction[];
  dispatched: DispatchedAction[];
  questions: PendingQuestion[];
}

/** The action that a tool's input describes, or null when it names no agent or no work. */
function asAction(type: AgentAction['type'], input: unknown): AgentAction | null {
  const [agent, prompt] = [textField(input, 'agent'), textField(input, 'prompt')];
  if (!agent || !prompt) return null;
  const [at, schedule] = [presentTime(textField(input, 'at')), presentTime(textField(input, 'schedule'))];
  const title = textField(input, 'title') ?? 'Task';
  return { type, agent, title, prompt, ...(at && { at }), ...(schedule && { schedule }) };
}

const readUrlApprovalQuestion = (domain: string): string =>
  `Allow reading ${domain}? First visit. A URL can carry workspace data out. Approved domains stay approved.`;

/** What is on this computer or near it is not approved for good: anybody may name it, and it trusts whoever is near. */
const readNearQuestion = (domain: string): string =>
  `Allow reading ${domain} on your computer or local network? This counts for one visit.`;

/** Whether a call of the tool wants a page of this computer or its network, by its own word or by the address. */
export const readsNear = (input: unknown, domain: string): boolean =>
  (isObject(input) && input['local'] === true) || namesNonPublicAddress(domain);

/** A tool call as the transcript keeps it. */
interface StoredCall {
  readonly id: string;
  readonly toolName: string;
  readonly part: Readonly<Record<string, unknown>>;
  readonly createdAt: string;
}

const callsIn = (messages: readonly ThreadMessage[]): StoredCall[] =>
  messages.flatMap(({ parts, metadata: { at: createdAt = EPOCH } = {} }) =>
    parts.flatMap((part) => {
      const toolName = storedToolName(part);
      const id = textField(part, 'toolCallId');
      return isObject(part) && toolName !== null && id ? [{ id, toolName, part, createdAt }] : [];
    }),
  );

/** What a waiting tool call asks the person, or null for a call that asks nothing. */
function questionOf({ id: toolCallId, toolName, part }: StoredCall): PendingQuestion | null {
  if (part['state'] !== 'approval-requested') return null;
  const { input } = part;
  const call = { id: textField(part['approval'], 'id') || toolCallId, toolCallId };
  if (toolName === ASK_USER_TOOL) {
    const options = isObject(input) && Array.isArray(input['options']) ? input['options'] : [];
    const texts = options.filter((option) => typeof option === 'string');
    return { ...call, question: textField(input, 'question') ?? '', options: texts };
  }
  if (toolName === READ_URL_TOOL) {
    const domain = domainOf(textField(input, 'url') ?? '');
    if (domain === null) return null;
    const question = readsNear(input, domain) ? readNearQuestion(domain) : readUrlApprovalQuestion(domain);
    return { ...call, question, options: ['Yes'] };
  }
  const prefixed = splitPrefixedToolName(toolName);
  if (!prefixed) return null;
  const { slug, tool } = prefixed;
  const question = `${slug} wants to run ${tool}.`;
  const given = argumentsInWords(input);
  return {
    ...call,
    question,
    options: [],
    kind: 'connector',
    toolName,
    connectorName: slug,
    ...(given && { input: given }),
  };
}

const ARGUMENT_SHOWN = 1_000;

/** Each argument is cut by itself, so that a long one hides no other. None can pass for several. */
function argumentsInWords(input: unknown): string {
  const lines = Object.entries(isObject(input) ? input : {}).map(([name, value]) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    const shown = text.length > ARGUMENT_SHOWN ? `${text.slice(0, ARGUMENT_SHOWN)}…` : text;
    return `${name}: ${shown.replace(/\r\n?|\n/g, '\n  ')}`;
  });
  return lines.join('\n');
}

function rowOf(id: string, action: AgentAction, outcome: DispatchOutcome): DispatchedAction {
  const { status, threadId, taskPath, reason, at, by } = outcome;
  const [took, wrote, why] = [threadId && { threadId }, taskPath && { taskPath }, reason && { reason }];
  return { id, action, status, ...took, ...wrote, ...why, dispatchedAt: at, by };
}

/** Work that an agent proposed to hand on, or has handed on by itself. */
function handOffOf({ id, toolName, part, createdAt }: StoredCall): {
  proposal?: PendingAction;
  row?: DispatchedAction;
} {
  const type = DISPATCH_TOOLS.get(toolName);
  const action = type && asAction(type, part['input']);
  const { output } = part;
  if (!action || !isObject(output)) return {};
  if (output['status'] === 'proposed') return { proposal: { id, action, warnings: [], createdAt } };
  const outcome = output['status'] === 'dispatched' && DispatchOutcome.safeParse(output['outcome']).data;
  return outcome ? { row: rowOf(id, action, outcome) } : {};
}

/** Without warnings, so that it depends on the transcript alone and can be kept with it. */
export function actionsIn(messages: readonly ThreadMessage[]): ConversationActions {
  const calls = callsIn(messages);
  const handOffs = calls.map(handOffOf);
  const proposals = new Map(handOffs.flatMap(({ proposal }) => (proposal ? [[proposal.id, proposal]] : [])));
  const decided = new Map(
    messages.flatMap(({ metadata: { resolvedProposal, resolution } = {} }) =>
      resolvedProposal !== undefined && resolution ? [[resolvedProposal, resolution]] : [],
    ),
  );
  const rows = Array.from(decided, ([id, outcome]) => {
    const proposal = proposals.get(id);
    return proposal && rowOf(id, proposal.action, outcome);
  });
  return {
    pending: Array.from(proposals.values()).filter(({ id }) => !decided.has(id)),
    dispatched: [...handOffs.map(({ row }) => row), ...rows].filter((row) => row !== undefined),
    questions: calls.map(questionOf).filter((question) => question !== null),
  };
}

export function withWarnings(actions: ConversationActions, review?: ReviewContext): ConversationActions {
  const pending = actions.pending.map((item) => ({ ...item, warnings: warningsFor(item.action, review) }));
  return { ...actions, pending };
}

export const threadHasOpenQuestion = (messages: readonly ThreadMessage[]): boolean =>
  actionsIn(messages).questions.length > 0;
