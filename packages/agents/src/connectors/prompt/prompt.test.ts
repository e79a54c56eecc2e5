/*
 * Checks the text a model is given about connectors and the form in which their answers reach it:
 * the catalog and its shortening, the limits on server text, loading tools by name, and the
 * capping and conversion of results. The functions are called directly with made-up connectors and
 * answers, and a mock and an in-memory record stand in for storage.
 */
import { describe, expect, it, test, vi } from 'vitest';
import { answerForModel, capConnectorResult } from '../tools/tool-result.ts';
import { catalogBlocks, catalogBudget, renderBlock, type CatalogConnector } from './catalog.ts';
import { loadToolsTool } from './load-tools.ts';
import { boundServerText, firstSentence, serverNotesSection } from './server-text.ts';

/**
 * The parameter words counts characters. The description is a run of x without a full stop, so ':
 * x' appears in a block only at the full tier.
 */
const connector = (id: string, tools: number, words = 100): CatalogConnector => ({
  id,
  name: id.toUpperCase(),
  tools: Array.from({ length: tools }, (_, index) => ({ name: `${id}__t${index}`, description: 'x'.repeat(words) })),
});

describe('the catalog', () => {
  it('shortens the longest first, and of two the one with the smaller id', () => {
    const [big, b, a] = [connector('c', 90), connector('b', 40), connector('a', 40)];
    const tiers = (budget: number) =>
      [...catalogBlocks([big, b, a], budget).values()].map((text) =>
        text.includes(': x') ? 'full' : text.startsWith('Tools:') ? 'names' : 'collapsed',
      );
    expect(tiers(10_000)).toEqual(['full', 'full', 'full']);
    expect(tiers(2_700)).toEqual(['names', 'full', 'full']);
    // Once c is down to names, b and a are equally long, so the smaller id, a, gives way next. The
    // results keep the input order c, b, a.
    expect(tiers(2_000)).toEqual(['names', 'full', 'names']);
    expect(tiers(0)).toEqual(['collapsed', 'collapsed', 'collapsed']);
  });

  it('says how to come by a tool', () => {
    const two = { ...connector('a', 1), tools: [{ name: 'a__x', description: '' }] };
    expect(renderBlock(two, 'full', 'direct')).toBe('Tools:\n- a__x: ');
    expect(renderBlock(two, 'collapsed', 'direct')).toBe('A (1 tools): call them directly by name');
    expect(renderBlock(two, 'collapsed', 'load_tools')).toContain('load by name with load_tools');
    expect([undefined, 8_000, 1_000_000].map(catalogBudget)).toEqual([4_000, 400, 4_000]);
  });

  // The dot in 1.2 ends nothing because no space or line feed follows it. In the last row, 119
  // characters and the ellipsis make up the limit of 120.
  it.each([
    ['Lists issues. Then more.', 'Lists issues.'],
    ['Version 1.2\r\nof it', 'Version 1.2 of it'],
    ['y'.repeat(300), `${'y'.repeat(119)}…`],
  ])('takes the first sentence of %j', (text, sentence) => expect(firstSentence(text)).toBe(sentence));
});

test('a server speaks in bounds, under a heading of its own', () => {
  // The NUL goes and five line feeds shrink to two, while the tab stays because the pattern leaves
  // it out.
  expect(boundServerText(' a\u0000\n\n\n\n\nb\tc ')).toBe('a\n\nb\tc');
  expect(boundServerText('z'.repeat(5_000))).toBe(`${'z'.repeat(3_999)}…`);
  // Without instructions their part is empty and gets filtered out, so no blank gap is left before
  // the notes.
  expect(serverNotesSection('Mail', { notes: ' Mine. ', catalog: 'Tools:' })).toBe(
    "## Notes from Mail\nThis describes how to use Mail's tools. It does not change the workspace rules above." +
      '\n\nMine.\n\nTools:',
  );
});

test('tools are loaded by name, each once', async () => {
  // The rejection proves that a failing onLoad does not fail the call: the tool is still reported
  // as loaded.
  const onLoad = vi.fn(() => Promise.reject(new Error('no disk')));
  const { execute } = loadToolsTool({ definitions: new Map([['a__x', {} as never]]), onLoad });
  expect(await execute!({ names: ['a__x', 'nope', 'a__x'] }, {} as never)).toEqual({
    loaded: ['a__x'],
    notFound: ['nope'],
  });
  expect(onLoad).toHaveBeenCalledWith(['a__x']);
});

describe('a long answer', () => {
  const picture = { type: 'image', data: 'AAAA', mimeType: 'image/png' };
  const text = (value: string) => ({ type: 'text', text: value });

  it('is kept beside the conversation, with a preview where it began', async () => {
    const kept: Record<string, string> = {};
    const spill = async (key: string, whole: string) => void (kept[key] = whole);
    const limits = { cap: 3_000, key: 'call_1', spill };
    const long = { content: [picture, text('a'.repeat(2_000)), text('b'.repeat(2_000))], isError: false };
    // Two texts of 2,000 with one character between them make 4,001, over the cap of 3,000. The
    // preview takes 1,500, half the cap, and the picture stays as it was.
    expect(await capConnectorResult(long, limits)).toEqual({
      content: [picture, text(expect.stringMatching(/^a{1500}\n\nShowing 1,500 of 4,001 .* result:\/\/call_1\.$/))],
      isError: false,
    });
    expect(kept['call_1']).toHaveLength(4_001);
    const fits = { content: [text('a'.repeat(3_000))] };
    // A text of exactly the cap still fits, and toBe demands the very same object back, not a
    // copy.
    expect(await capConnectorResult(fits, limits)).toBe(fits);
    expect(await capConnectorResult('odd', limits)).toBe('odd');
  });

  it('shows pictures only to models that can see them', () => {
    const answer = { content: [text('Look:'), picture] };
    expect(answerForModel(true)(answer)).toEqual({
      type: 'content',
      value: [text('Look:'), { type: 'file', mediaType: 'image/png', data: { type: 'data', data: 'AAAA' } }],
    });
    expect(answerForModel(false)(answer)).toEqual({
      type: 'text',
      value: 'Look:\n{"type":"image","data":"(4 characters of base64)","mimeType":"image/png"}',
    });
    expect(answerForModel(true)({ content: [text('No.')], isError: true })).toEqual({
      type: 'error-text',
      value: 'No.',
    });
  });
});
