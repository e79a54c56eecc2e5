/*
 * Gathers the file tools into two sets, one that only reads and one that changes files, so a
 * caller can hand out reading alone. All tools of a set share the context they are built with.
 */
import type { ToolSet } from 'ai';
import type { ToolContext } from '../context.ts';
import { copyLinesTool } from './copy-lines.ts';
import { createFolderTool } from './create-folder.ts';
import { deleteFileTool } from './delete-file.ts';
import { editFileTool } from './edit-file.ts';
import { moveTool } from './move.ts';
import { readFileTool } from './read-file.ts';
import { writeFileTool } from './write-file.ts';

export const fileReading = (context: ToolContext): ToolSet => ({ read_file: readFileTool(context) });

/**
 * The keys are the names the model calls. Messages elsewhere mention `edit_file` and `delete_file`
 * by name, so a renamed key must be changed there too.
 */
export const fileChanges = (context: ToolContext): ToolSet => ({
  write_file: writeFileTool(context),
  edit_file: editFileTool(context),
  copy_lines: copyLinesTool(context),
  delete_file: deleteFileTool(context),
  move: moveTool(context),
  create_folder: createFolderTool(context),
});
