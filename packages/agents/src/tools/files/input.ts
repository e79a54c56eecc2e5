/*
 * Holds the input fields that file tools share, and the one range check that spans two fields.
 */
import { z } from '@corvelane/protocol';
import type { LineRange } from '../texts/first-page.ts';

const PATH = 'workspace-relative path, e.g. "Projects/roadmap.md"';

export const filePath = (more = ''): z.ZodString =>
  z
    .string()
    .min(1)
    .describe(PATH + more);

/**
 * Spread into a tool's own schema. Each field is checked alone, so the tool must also call
 * `wrongWay`.
 */
export const lineRange = {
  start_line: z.int().min(1).optional().describe('first line to return, 1-based'),
  end_line: z.int().min(1).optional().describe('last line to return, inclusive; default is the end of the file'),
};

/** Refuses a range that ends before it begins. */
export const wrongWay = ({ from = 1, to = Infinity }: LineRange): string | undefined =>
  to < from ? 'end_line must not be below start_line.' : undefined;
