import {
  documentBasename,
  isObject,
  type MessageMetadata,
  type OfferAnswer,
  type OfferKind,
  sameValue,
  textField,
  type ThreadMessage,
} from '@corvelane/protocol';
import { workspacePathOf } from '@corvelane/protocol/model/threads/attachments';
import { unmetCall } from '@corvelane/protocol/model/threads/tool-answers';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';

// A conversation as the screens show it, made of the messages that are stored.

export interface TextItem {
  kind: 'text';
  text: string;
}
interface ReasoningItem {
  kind: 'reasoning';
  text: string;
}
export interface ToolItem {
  kind: 'tool';
  name: string;
  /** "approval": it waits, or waited, for the person. "denied": the person did not want it. */
  state: 'running' | 'done' | 'error' | 'approval' | 'denied';
  /** JSON, where the model gave or got a record. */
  input: string;
  output: string;
  errorText: string;
  toolCallId?: string | undefined;
}
export interface FileItem {
  kind: 'file';
  name: string;
  mediaType: string;
  url: string;
}
export type TranscriptItem = TextItem | ReasoningItem | ToolItem | FileItem;

/** What the person sent along: a file, or a document of the workspace that the message mentions. */
export interface EntryAttachment {
  name: string;
  url: string;
  mediaType: string;
  kind: 'upload' | 'mention';
  /** Of a mentioned document. */
  path?: string;
}

/** Why a message stands in the conversation that nobody wrote there. */
type RelayedKind = 'report' | 'notice' | 'follow-up' | 'project' | 'decision';

interface Relayed {
  relayed?: RelayedKind;
  /** What it came of: a thread, a question or proposal, a follow-up, an offer, or a project's "created" or "event". */
  relayedOf?: string;
  relayedNoticeKind?: 'question' | 'proposal';
  relayedThreadId?: string | undefined;
  relayedAgentId?: string | undefined;
}

export interface TranscriptEntry extends Relayed {
  id: string;
  role: 'user' | 'assistant';
  parts: readonly TranscriptItem[];
  /** Stands for everything before it. */
  digest: boolean;
  modelRef?: string | undefined;
  at?: string | undefined;
  runId?: string | undefined;
  attachments: readonly EntryAttachment[];
  offerOf?: OfferKind | undefined;
  offerResolved?: string | undefined;
  offerAnswer?: OfferAnswer | undefined;
  offerCreated?: string | undefined;
}

export function transcriptEntries(messages: readonly ThreadMessage[]): TranscriptEntry[] {
  return messages.flatMap((message) => entryOf(message) ?? []);
}

function entryOf({ id, role, parts, metadata = {} }: ThreadMessage): TranscriptEntry | null {
  if (role === 'system') return null;
  const isPerson = role === 'user';
  const attachments = isPerson ? parts.filter(isFilePart).map(entryAttachmentOf) : [];
  const items = parts.flatMap((part) => (isPerson && isFilePart(part) ? [] : (messagePartItem(part) ?? [])));
  if (!items.length && !attachments.length) return null;
  const { modelRef, at, runId, digest, offerOf, offerResolved, offerAnswer, offerCreated } = metadata;
  return {
    id,
    role,
    parts: items,
    digest: digest === true,
    attachments,
    modelRef,
    at,
    runId,
    offerOf,
    offerResolved,
    offerAnswer,
    offerCreated,
    ...relayedBy(metadata),
  };
}

function relayedBy(metadata: MessageMetadata): Relayed {
  const { reportOf, noticeOf, followUpOf, projectNote, canvasRenderFailureOf } = metadata;
  if (reportOf !== undefined) return { relayed: 'report', relayedOf: reportOf };
  if (noticeOf !== undefined) {
    return {
      relayed: 'notice',
      relayedOf: noticeOf,
      relayedNoticeKind: metadata.noticeKind ?? 'question',
      relayedThreadId: metadata.noticeThreadId,
      relayedAgentId: metadata.noticeAgentId,
    };
  }
  // A proposed canvas that could not be drawn goes back to its agent.
  if (canvasRenderFailureOf !== undefined) {
    return { relayed: 'notice', relayedOf: canvasRenderFailureOf, relayedNoticeKind: 'proposal' };
  }
  if (followUpOf !== undefined) return { relayed: 'follow-up', relayedOf: followUpOf };
  if (projectNote !== undefined) return { relayed: 'project', relayedOf: projectNote };
  const decided = metadata.resolvedProposal ?? metadata.offerResolved ?? metadata.offerCreated;
  return decided === undefined ? {} : { relayed: 'decision', relayedOf: decided };
}

/** One part of a stored message; nothing for what is not shown. */
export function messagePartItem(part: unknown): TranscriptItem | null {
  if (!isObject(part)) return null;
  const type = asText(part['type']);
  if (type === 'text' || type === 'reasoning') {
    const text = asText(part['text']);
    return text ? { kind: type, text } : null;
  }
  if (type === 'file') return { kind: 'file', ...fileOf(part) };
  if (type !== 'dynamic-tool' && !type.startsWith('tool-')) return null;
  const name = type === 'dynamic-tool' ? asText(part['toolName']) : type.slice('tool-'.length);
  const errorText = asText(part['errorText']) || (unmetCall(name, part['output']) ?? '');
  return {
    kind: 'tool',
    name,
    state: errorText ? 'error' : (TOOL_STATES[asText(part['state'])] ?? 'running'),
    input: asText(part['input']),
    output: asText(part['output']),
    errorText,
    toolCallId: asText(part['toolCallId']) || undefined,
  };
}

const TOOL_STATES: Readonly<Record<string, ToolItem['state']>> = {
  'output-available': 'done',
  'output-error': 'error',
  'output-denied': 'denied',
  'approval-requested': 'approval',
  'approval-responded': 'approval',
};

const isFilePart = (part: unknown): part is Record<string, unknown> => textField(part, 'type') === 'file';

function entryAttachmentOf(part: Record<string, unknown>): EntryAttachment {
  const file = fileOf(part);
  const path = workspacePathOf(file.url);
  return path === null ? { ...file, kind: 'upload' } : { ...file, name: documentBasename(path), kind: 'mention', path };
}

function fileOf(part: Record<string, unknown>): Omit<FileItem, 'kind'> {
  const url = asText(part['url']);
  const name = asText(part['filename']) || url.split('/').at(-1) || 'file';
  return { name, mediaType: asText(part['mediaType']) || mediaTypeFor(name), url };
}

/** Tools take and give records, which people read as indented JSON. */
function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  try {
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value); // a number too large for JSON, or a record that holds itself
  }
}

export const textsOf = ({ parts }: Pick<TranscriptEntry, 'parts'>): string[] =>
  parts.flatMap((part) => (part.kind === 'text' ? [part.text] : []));

/** The same list, with the entries of before wherever nothing changed: what shows them need not draw them again. */
export function withUnchanged(entries: readonly TranscriptEntry[], before: readonly TranscriptEntry[]) {
  const known = new Map(before.map((entry) => [entry.id, entry]));
  return entries.map((entry) => {
    const shown = known.get(entry.id);
    return shown && sameValue(shown, entry) ? shown : entry;
  });
}
