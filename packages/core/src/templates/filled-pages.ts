/*
 * Fills the person's answers into the files of a bundle. `filledBytes` gives a file's content as
 * bytes, while `filledPage` reads the filled text as a page and checks its frontmatter against a
 * schema.
 */
import type { z } from '@corvelane/protocol';
import { readFrontmatter, type PageText } from '@corvelane/storage';
import { type AskValues, holdsPlaceholders, substituteAsks } from './placeholders.ts';
import { type BundleFile, type Defined, textOf } from './read-bundle.ts';
import { TemplateInvalid } from './template-invalid.ts';

/**
 * A file without placeholders gives back the bundle's own array, not a copy.
 */
export const filledBytes = (file: BundleFile, values: AskValues): Uint8Array =>
  holdsPlaceholders(file.path) ? bytesOf(substituteAsks(textOf(file), values)) : file.bytes;
export const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);

/** A page whose answers are filled in, checked anew: an answer may have broken it. */
export function filledPage<Schema extends z.ZodType>(
  { file }: Defined<unknown>,
  schema: Schema,
  values: AskValues,
): { definition: z.output<Schema>; body: string } {
  let page: PageText;
  try {
    // Answers go in before the YAML is read, so a stray `[` in one can make it invalid.
    page = readFrontmatter(substituteAsks(textOf(file), values));
  } catch {
    throw new TemplateInvalid(`${file.path} has frontmatter that is not valid YAML.`);
  }
  const checked = schema.safeParse(page.data);
  if (!checked.success) throw new TemplateInvalid(`${file.path} does not parse once the asks are filled in.`);
  // Returns the schema's output, not the raw frontmatter.
  return { definition: checked.data, body: page.content };
}
