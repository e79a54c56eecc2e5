// Runs the block's script as a frame would, for tests. Nothing else loads it outside a frame.
import { ARTIFACT_SCRIPT_BLOCK } from './block.ts';

interface PageLine {
  /**
   * The text without its line break. A lone carriage return stays part of it.
   */
  text: string;
  /**
   * What followed the text: a line feed with or without a carriage return before it, or nothing on
   * the last line. Text and ending joined over the lines give the page back.
   */
  ending: string;
  fenced: boolean;
  /**
   * The heading lines above, outermost first and joined with line feeds; a heading line counts
   * itself. Null in the frontmatter and before the first heading.
   */
  section: string | null;
}
interface PageRecord {
  path: string;
  markdown: string;
}
interface Outcome {
  status: string;
  [field: string]: unknown;
}
export interface StepTools {
  change(path: string, edit: (markdown: string, page: PageRecord) => unknown): Promise<Outcome>;
  /**
   * A taken name gets a number, as in "Plan 2", unless whenTaken is "refuse": then the outcome is
   * "taken" and nothing is written.
   */
  create(folder: string, name: string, markdown: string, options?: { whenTaken?: 'refuse' }): Promise<Outcome>;
  read(path: string): Promise<Outcome>;
  /**
   * The promise settles after the first group. Later groups reach store in steps of their own, and
   * a page that could not be read arrives as null.
   */
  readAll(
    paths: string[],
    store: (path: string, page: PageRecord | null) => void,
    progress?: (state: { read: number; total: number }) => void,
  ): Promise<void>;
  list(folder: string): Promise<Outcome>;
}
export interface ArtifactHelper {
  version: number;
  lines(markdown: string): { body: number; lines: PageLine[] };
  setLine(markdown: string, index: number, text: string): string;
  insertLines(markdown: string, index: number, texts: string[]): string;
  addUnder(markdown: string, heading: string, texts: string[]): string | null;
  setField(markdown: string, key: string, value: string | number | boolean): string | null;
  fieldLine(markdown: string, key: string): number | null;
  findLine(markdown: string, section: string | null, test: (line: PageLine) => boolean, near: number): number | null;
  yamlText(value: unknown): string;
  fileName(value: unknown): string;
  act<T>(key: string | number | null, step: (tools: StepTools) => T | Promise<T>): Promise<T>;
  watch(folders: string[], reload: (tools: StepTools, paths: string[]) => unknown): () => void;
  typed: {
    get(key: string): string;
    has(key: string): boolean;
    set(key: string, text: string): void;
    sent(key: string): string;
    done(key: string, sentText: string): void;
    all(): Record<string, string>;
    restore(drafts: unknown): void;
  };
  saved<T>(version: number, read: (value: unknown, status: string) => T): Promise<T>;
  /**
   * Gives false, and writes nothing, as long as the state has not been read with saved.
   */
  save(version: number, value: object): Promise<boolean>;
}

/**
 * The frame stands in for window, and the script leaves its helper on it. Without cvl there is no
 * bridge, so only the work on text has any effect.
 */
export function loadHelper(frame: { cvl?: object } = {}): ArtifactHelper {
  const script = ARTIFACT_SCRIPT_BLOCK.replace(/^<script>\n|\n<\/script>$/g, '');
  // oxlint-disable-next-line typescript/no-implied-eval -- running this text is what a frame does with it
  new Function('window', script)(frame);
  return (frame as { cvlArtifact: ArtifactHelper }).cvlArtifact;
}
