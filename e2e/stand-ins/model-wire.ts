// The same reply in the forms of the model providers: whole, or as the events of a stream.

export interface ToolCall {
  name: string;
  input: unknown;
  /**
   * Left out, the id comes from the place in the list: the first call is "call_0", the second
   * "call_1".
   */
  id?: string;
}

export interface Answer {
  reasoning?: string;
  text?: string;
  /** How many characters of the text come at once; without it each word comes by itself. */
  atOnce?: number;
  calls?: readonly ToolCall[];
  /**
   * The input count takes in the tokens read from and written to a cache. Without numbers, input
   * is 10, output 5 and both cache counts 0.
   */
  usage?: { input?: number; output?: number; cacheRead?: number; cacheWrite?: number };
}

interface Answered {
  id: string;
  model: string;
  answer: Answer;
}

/**
 * Both ways to give a reply start from the same answer, so the pieces of the events have to join
 * up to what the whole reply holds. A change to one of them usually needs its match in the other.
 */
export interface WireForm {
  whole(answered: Answered): object;
  events(answered: Answered): object[];
  error: (message: string, code?: string) => object;
  /** Whether each event also names its type on a line of its own, and what follows the last one. */
  named: boolean;
  /**
   * Raw text with its own line breaks, as it is no JSON event. The forms whose last event closes
   * the reply by its type leave it out.
   */
  end?: string;
}

/**
 * Every piece keeps the white space after it, and white space at the start is a piece of its own,
 * so joining the pieces gives back the exact text: " How are" becomes " ", "How " and "are". An
 * empty text matches nothing and gives no pieces.
 */
const words = (text = ''): string[] => text.match(/\S+\s*|\s+/g) ?? [];
/**
 * The "u" flag keeps a character outside the basic plane, such as an emoji, in one piece, and "s"
 * lets a piece run across line breaks. With atOnce 3, "lantern" comes as "lan", "ter", "n". An
 * atOnce of 0 counts as not given.
 */
const piecesOf = ({ text = '', atOnce }: Answer): string[] =>
  atOnce ? (text.match(new RegExp(`.{1,${atOnce}}`, 'gsu')) ?? []) : words(text);
/**
 * The input must be something JSON can express, since the streams cut the resulting text in two.
 */
const called = (calls: readonly ToolCall[] = []): { id: string; name: string; json: string; input: unknown }[] =>
  calls.map(({ id, name, input }, index) => ({ id: id ?? `call_${index}`, name, input, json: JSON.stringify(input) }));
/**
 * The shift rounds down, so an odd length puts the longer half last: the 7 characters of {"a":1}
 * split into 3 and 4. Neither half is valid JSON here, so a client has to join them before it
 * parses.
 */
const halves = (text: string): string[] => [text.slice(0, text.length >> 1), text.slice(text.length >> 1)];

/**
 * Cached tokens are a part of the input and are not added again: input 100, output 20 and
 * cacheRead 80 make a total of 120, of which 80 cached.
 */
const chatUsage = ({ usage: { input = 10, output = 5, cacheRead = 0 } = {} }: Answer) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
  prompt_tokens_details: { cached_tokens: cacheRead },
});
/**
 * An empty list of calls ends the reply like no list at all.
 */
const chatFinish = ({ calls }: Answer): string => (calls?.length ? 'tool_calls' : 'stop');

/**
 * Without a code the field is null, because undefined would vanish from the JSON.
 */
const openAiError = (message: string, code?: string): object => ({
  error: { message, type: 'invalid_request_error', code: code ?? null },
});

/** "/chat/completions", which most providers understand. */
export const openAiChat: WireForm = {
  named: false,
  end: 'data: [DONE]\n\n',
  whole({ id, model, answer }) {
    // Arguments travel as JSON text in this form, not as an object.
    const tool_calls = called(answer.calls).map((call) => ({
      id: call.id,
      type: 'function',
      function: { name: call.name, arguments: call.json },
    }));
    // A reply without text has null as its content, while missing reasoning stays undefined and so
    // drops out once this is turned into JSON.
    const message = {
      role: 'assistant',
      content: answer.text ?? null,
      reasoning_content: answer.reasoning,
      ...(tool_calls.length > 0 && { tool_calls }),
    };
    return {
      id,
      model,
      object: 'chat.completion',
      created: 0,
      usage: chatUsage(answer),
      choices: [{ index: 0, message, finish_reason: chatFinish(answer) }],
    };
  },
  events({ id, model, answer }) {
    // The order is role, reasoning, text, calls. A call takes three deltas: the first has its id
    // and name with empty arguments, the other two carry the halves and are tied to it by the
    // index alone.
    const deltas = [
      { role: 'assistant', content: '' },
      ...words(answer.reasoning).map((reasoning_content) => ({ reasoning_content })),
      ...piecesOf(answer).map((content) => ({ content })),
      ...called(answer.calls).flatMap((call, index) => [
        { tool_calls: [{ index, id: call.id, type: 'function', function: { name: call.name, arguments: '' } }] },
        ...halves(call.json).map((part) => ({ tool_calls: [{ index, function: { arguments: part } }] })),
      ]),
    ];
    const chunk = (choices: object[], more = {}) => ({
      id,
      model,
      object: 'chat.completion.chunk',
      created: 0,
      choices,
      ...more,
    });
    // The finish reason stays null until a chunk with an empty delta brings it. Usage follows in a
    // last chunk that has no choices, so a reader can't count on a first choice in every chunk.
    return [
      ...deltas.map((delta) => chunk([{ index: 0, delta, finish_reason: null }])),
      chunk([{ index: 0, delta: {}, finish_reason: chatFinish(answer) }]),
      chunk([], { usage: chatUsage(answer) }),
    ];
  },
  error: openAiError,
};

/**
 * Here the cached tokens are counted beside the input, so they are taken out of it: input 100 with
 * 60 read and 30 written leaves 10. The input must be at least the sum of the two, or the count
 * turns negative; that holds for the default of 10 as well.
 */
const anthropicUsage = ({ usage: { input = 10, output = 5, cacheRead = 0, cacheWrite = 0 } = {} }: Answer) => ({
  input_tokens: input - cacheRead - cacheWrite,
  output_tokens: output,
  cache_read_input_tokens: cacheRead,
  cache_creation_input_tokens: cacheWrite,
});

/** "/messages" of Anthropic. */
export const anthropicMessages: WireForm = {
  named: true,
  whole({ id, model, answer }) {
    // Thinking comes before text and text before the calls, as in the events below. Empty
    // reasoning or text makes no block at all.
    const content = [
      ...(answer.reasoning ? [{ type: 'thinking', thinking: answer.reasoning, signature: 'signed' }] : []),
      ...(answer.text ? [{ type: 'text', text: answer.text }] : []),
      ...called(answer.calls).map((call) => ({ type: 'tool_use', id: call.id, name: call.name, input: call.input })),
    ];
    const stop_reason = answer.calls?.length ? 'tool_use' : 'end_turn';
    const usage = anthropicUsage(answer);
    return { id, model, type: 'message', role: 'assistant', content, stop_reason, stop_sequence: null, usage };
  },
  events({ id, model, answer }) {
    // A block starts empty and its deltas fill it. For a tool the start has an empty object as
    // input, and the real one comes as two pieces of JSON text. The signature closes the thinking,
    // with the same value as in the whole reply.
    const blocks = [
      ...(answer.reasoning
        ? [
            {
              start: { type: 'thinking', thinking: '', signature: '' },
              deltas: [
                ...words(answer.reasoning).map((thinking) => ({ type: 'thinking_delta', thinking })),
                { type: 'signature_delta', signature: 'signed' },
              ],
            },
          ]
        : []),
      ...(answer.text
        ? [
            {
              start: { type: 'text', text: '' },
              deltas: piecesOf(answer).map((text) => ({ type: 'text_delta', text })),
            },
          ]
        : []),
      ...called(answer.calls).map((call) => ({
        start: { type: 'tool_use', id: call.id, name: call.name, input: {} },
        deltas: halves(call.json).map((partial_json) => ({ type: 'input_json_delta', partial_json })),
      })),
    ];
    const usage = anthropicUsage(answer);
    const message = { id, model, type: 'message', role: 'assistant', content: [], stop_reason: null, usage };
    // Blocks are numbered after the absent ones are left out, so the indexes have no gaps: text
    // without reasoning is block 0. The stop reason is null in the opening message and known only
    // from "message_delta".
    return [
      { type: 'message_start', message },
      ...blocks.flatMap(({ start, deltas }, index) => [
        { type: 'content_block_start', index, content_block: start },
        ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
        { type: 'content_block_stop', index },
      ]),
      {
        type: 'message_delta',
        delta: { stop_reason: answer.calls?.length ? 'tool_use' : 'end_turn', stop_sequence: null },
        usage: { output_tokens: usage.output_tokens },
      },
      { type: 'message_stop' },
    ];
  },
  // This form has no field for a code, so a code takes the place of the error's type.
  error: (message, code) => ({ type: 'error', error: { type: code ?? 'invalid_request_error', message } }),
};

const responsesUsage = ({ usage: { input = 10, output = 5, cacheRead = 0 } = {} }: Answer) => ({
  input_tokens: input,
  input_tokens_details: { cached_tokens: cacheRead },
  output_tokens: output,
  output_tokens_details: { reasoning_tokens: 0 },
});

/**
 * Both the whole reply and the events are built from these items. Reasoning is not among them, so
 * an answer's reasoning doesn't show in this form. A call has two ids: "fc_0" names the item, and
 * call_id is the one that its result refers to.
 */
const responseItems = ({ text, calls }: Answer) => [
  ...(text
    ? [
        {
          type: 'message',
          id: 'msg_0',
          role: 'assistant',
          status: 'completed',
          content: [{ type: 'output_text', text, annotations: [] }],
        },
      ]
    : []),
  ...called(calls).map((call, index) => ({
    type: 'function_call',
    id: `fc_${index}`,
    call_id: call.id,
    name: call.name,
    arguments: call.json,
    status: 'completed',
  })),
];

/** "/responses" of OpenAI. */
export const openAiResponses: WireForm = {
  named: true,
  whole: ({ id, model, answer }) => ({
    id,
    model,
    object: 'response',
    created_at: 0,
    status: 'completed',
    incomplete_details: null,
    error: null,
    output: responseItems(answer),
    usage: responsesUsage(answer),
  }),
  events({ id, model, answer }) {
    const response = { id, model, object: 'response', created_at: 0 };
    return [
      { type: 'response.created', response: { ...response, status: 'in_progress' } },
      ...responseItems(answer).flatMap((item, output_index) => {
        // Only calls have arguments, which is how the two kinds of item are told apart. The item
        // is announced with its arguments or content emptied, because the deltas bring them.
        const started =
          'arguments' in item ? { ...item, arguments: '', status: 'in_progress' } : { ...item, content: [] };
        // Ties the deltas to their item, under the same output_index as its "added" and "done"
        // events.
        const place = { item_id: item.id, output_index };
        const deltas =
          'arguments' in item
            ? halves(item.arguments).map((delta) => ({
                type: 'response.function_call_arguments.delta',
                ...place,
                delta,
              }))
            : piecesOf(answer).map((delta) => ({
                type: 'response.output_text.delta',
                ...place,
                content_index: 0,
                delta,
              }));
        // The last event of an item repeats it complete, so it must equal what the deltas add up
        // to.
        return [
          { type: 'response.output_item.added', output_index, item: started },
          ...deltas,
          { type: 'response.output_item.done', output_index, item },
        ];
      }),
      {
        type: 'response.completed',
        response: { ...response, status: 'completed', incomplete_details: null, usage: responsesUsage(answer) },
      },
    ];
  },
  error: openAiError,
};
