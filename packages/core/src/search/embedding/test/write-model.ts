// Writes a model that the real loading code accepts: a tokenizer, and a network of one look-up table made by hand.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

type Part = Uint8Array | string;

// The few words of the network's file format (protocol buffers) that are needed here.
function varint(value: number): Buffer {
  // Seven bits to a byte, lowest first, with the top bit set on all but the last: 300 becomes 172,
  // 2. The value has to be a whole number from 0 up.
  const bytes: number[] = [];
  let rest = value;
  for (; rest > 127; rest = Math.floor(rest / 128)) bytes.push((rest % 128) | 128);
  return Buffer.from([...bytes, rest]);
}
/**
 * A field's key is its number times 8 plus the wire type: 0 for a varint here, 2 for the
 * length-prefixed bytes that part writes.
 */
const int = (field: number, value: number): Buffer => Buffer.concat([varint(field * 8), varint(value)]);
const part = (field: number, ...parts: Part[]): Buffer => {
  const body = Buffer.concat(parts.map((piece) => Buffer.from(piece)));
  return Buffer.concat([varint(field * 8 + 2), varint(body.length), body]);
};
const FLOAT = 1;
const INT64 = 7;
/**
 * Describes an input or output of the graph. A string names a size left open, such as "batch"; a
 * number fixes it.
 */
const port = (field: number, name: string, type: number, dims: (string | number)[]): Buffer => {
  const sizes = dims.map((dim) => part(1, typeof dim === 'string' ? part(2, dim) : int(1, dim)));
  return part(field, part(1, name), part(2, part(1, int(1, type), part(2, ...sizes))));
};

/**
 * A token's id is its place in VOCABULARY, so the order matters: "[PAD]" has id 0, the value the
 * loader pads with.
 */
const SPECIAL = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', '[MASK]'];
const LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'.split('');
/**
 * Single letters and their "##" forms let the tokenizer spell out words it lacks, while "hello"
 * and "world" are one token each, with ids 77 and 78.
 */
const VOCABULARY = [...SPECIAL, ...LETTERS, ...LETTERS.map((letter) => `##${letter}`), 'hello', 'world'];

/** The table's value for a token: what a test expects of the vectors follows from it. */
export const testModelValue = (token: string, at: number, hidden = 384): number =>
  Math.sin((VOCABULARY.indexOf(token) * hidden + at) ** 2);

export function writeTestModel(folder: string, hidden = 384): void {
  // Must follow the same formula as testModelValue, where a token's row starts at its id times
  // hidden: 77 * 384 = 29568 for "hello". The table holds 32-bit floats, so comparisons have to
  // allow for rounding.
  const table = Float32Array.from({ length: VOCABULARY.length * hidden }, (_, index) => Math.sin(index * index));
  // The single Gather node looks up the table's row for each input id. The other two inputs are
  // declared, so the loader passes them, but no node reads them.
  const graph = part(
    7,
    part(1, part(1, 'table'), part(1, 'input_ids'), part(2, 'last_hidden_state'), part(4, 'Gather')),
    part(2, 'test'),
    part(
      5,
      int(1, VOCABULARY.length),
      int(1, hidden),
      int(2, FLOAT),
      part(8, 'table'),
      part(9, new Uint8Array(table.buffer)),
    ),
    ...['input_ids', 'attention_mask', 'token_type_ids'].map((name) => port(11, name, INT64, ['batch', 'sequence'])),
    port(12, 'last_hidden_state', FLOAT, ['batch', 'sequence', hidden]),
  );
  mkdirSync(join(folder, 'onnx'), { recursive: true });
  writeFileSync(
    join(folder, 'onnx', 'model.onnx'),
    Buffer.concat([int(1, 8), graph, part(8, part(1, ''), int(2, 17))]),
  );
  const json = (name: string, value: unknown): void => writeFileSync(join(folder, name), JSON.stringify(value));
  // The type "bert" leads loadModel to the ONNX runtime, and hidden_size has to equal the
  // dimensions asked for there.
  json('config.json', { model_type: 'bert', hidden_size: hidden });
  json('tokenizer_config.json', { tokenizer_class: 'BertTokenizer', do_lower_case: true, model_max_length: 256 });
  json('tokenizer.json', tokenizer());
}

/**
 * Every text is framed by two marks: "hello world" becomes the ids 2, 77, 78, 3. The marks count
 * in the mean over the tokens, so an expected vector has to include them.
 */
function tokenizer(): unknown {
  const mark = (id: string): unknown => ({ SpecialToken: { id, type_id: 0 } });
  const special = (id: string): unknown => ({ id, ids: [VOCABULARY.indexOf(id)], tokens: [id] });
  return {
    version: '1.0',
    added_tokens: SPECIAL.map((content, id) => ({
      id,
      content,
      special: true,
      normalized: false,
      single_word: false,
      lstrip: false,
      rstrip: false,
    })),
    normalizer: {
      type: 'BertNormalizer',
      clean_text: true,
      handle_chinese_chars: true,
      strip_accents: null,
      lowercase: true,
    },
    pre_tokenizer: { type: 'BertPreTokenizer' },
    post_processor: {
      type: 'TemplateProcessing',
      single: [mark('[CLS]'), { Sequence: { id: 'A', type_id: 0 } }, mark('[SEP]')],
      pair: [],
      special_tokens: { '[CLS]': special('[CLS]'), '[SEP]': special('[SEP]') },
    },
    decoder: { type: 'WordPiece', prefix: '##', cleanup: true },
    model: {
      type: 'WordPiece',
      unk_token: '[UNK]',
      continuing_subword_prefix: '##',
      max_input_chars_per_word: 100,
      vocab: Object.fromEntries(VOCABULARY.map((word, id) => [word, id])),
    },
  };
}
