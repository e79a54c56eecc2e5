// What the shell and the windows are told when the engine failed, ended or never started.
import { textField } from '../util/objects.ts';
import { record, z } from '../util/schema.ts';
import { WORKSPACE_MISSING } from './refusal-codes.ts';
import { errorCode, isRefusal } from './rpc-error.ts';

export const ENGINE_FAILED = 'engine-failed';
export const ENGINE_EXITED = 'engine-exited';
export const ENGINE_NOT_STARTED = 'engine-not-started';
export const PROTOCOL_MISMATCH = 'protocol-mismatch';

// Reasons for which an engine fails, besides any other failure's code.
export const HISTORY_MIGRATION_FAILED = 'history-migration-failed';
export const REPLICA_MIGRATION_FAILED = 'replica-migration-failed';
export const WRITTEN_BY_NEWER_APP = 'written-by-newer-app';

export const EngineNotice = record({
  code: z.enum([ENGINE_FAILED, ENGINE_EXITED, ENGINE_NOT_STARTED, PROTOCOL_MISMATCH]),
  /** Why the engine failed. */
  reason: z.string().optional(),
  /** The same for the person, where the code alone does not say enough. */
  sentence: z.string().optional(),
  exitCode: z.number().optional(),
});
export type EngineNotice = z.infer<typeof EngineNotice>;

export const engineFailedNotice = (failure: unknown): EngineNotice => ({
  code: ENGINE_FAILED,
  reason: errorCode(failure) ?? 'unknown',
  ...(failure instanceof Error && isRefusal(failure, WORKSPACE_MISSING) && { sentence: failure.message }),
});

export const isEngineFailedNotice = (message: unknown): message is EngineNotice =>
  textField(message, 'code') === ENGINE_FAILED;
