// The guest's side of the wall: evaluated before any plugin code, it keeps the built-in functions it needs, so that a
// plugin that changes them later can only confuse itself. What it hands out is text, which the host checks again.
import { DEFAULT_CAPS, FORBIDDEN_KEYS, FORBIDDEN_KEY_SENTENCE, REFUSALS } from '../marshal.ts';

/** An expression whose value is a record of the functions that the host calls. */
export const MEMBRANE_SOURCE = /* js */ `(() => {
  const { parse, stringify } = JSON;
  const { isArray } = Array;
  const { keys } = Object;
  const { isFinite } = Number;
  const caps = ${JSON.stringify(DEFAULT_CAPS)};
  const refusals = ${JSON.stringify(REFUSALS)};
  const forbidden = { __proto__: null, ${FORBIDDEN_KEYS.map((key) => `['${key}']: true`).join(', ')} };
  const forbiddenKey = ${JSON.stringify(FORBIDDEN_KEY_SENTENCE)};
  const PluginPromise = Promise;
  const PluginError = Error;
  const text = String;

  function failure(code, message) {
    const error = new PluginError(message);
    if (code !== null) error.code = code;
    return error;
  }
  const refuse = (rule) => failure(refusals[rule][0], refusals[rule][1]);

  // Sizes are counted in UTF-16 units here, which are never more than the bytes that the host counts.
  function read(value) {
    let items = 0;
    let textUnits = 0;
    let keyUnits = 0;
    function write(part, level, above) {
      switch (typeof part) {
        case 'string':
          if (part.length > caps.maxStringBytes) throw refuse('string');
          if ((textUnits += part.length) > caps.maxTotalBytes) throw refuse('total');
          return stringify(part);
        case 'number':
          if (!isFinite(part)) throw refuse('number');
          return '' + part;
        case 'boolean':
          return part ? 'true' : 'false';
        case 'object':
          break;
        default:
          throw failure('marshal-type', 'cannot marshal a guest value of type ' + typeof part);
      }
      if (part === null) return 'null';
      if (level > caps.maxDepth) throw refuse('depth');
      for (let outer = above; outer !== null; outer = outer.above) if (outer.part === part) throw refuse('cycle');
      const here = { part, above };
      const list = isArray(part);
      const names = list ? part : keys(part);
      const { length } = names;
      let written = list ? '[' : '{';
      for (let index = 0; index < length; index++) {
        if (index > 0) written += ',';
        if (list) {
          if (++items > caps.maxItems) throw refuse('items');
          const element = part[index];
          written += element === undefined ? 'null' : write(element, level + 1, here);
        } else {
          const name = names[index];
          if (forbidden[name]) throw failure('marshal-key', '"' + name + '"' + forbiddenKey);
          if ((keyUnits += name.length) > caps.maxTotalBytes) throw refuse('total');
          if (++items > caps.maxItems) throw refuse('items');
          written += stringify(name) + ':' + write(part[name], level + 1, here);
        }
      }
      return written + (list ? ']' : '}');
    }
    return write(value, 1, null);
  }

  /** What is known of an exception, as [name, message, stack, code]. */
  function describe(error) {
    const isObject = (typeof error === 'object' && error !== null) || typeof error === 'function';
    const field = (key) => {
      const value = isObject ? error[key] : null;
      return typeof value === 'string' ? stringify(value) : 'null';
    };
    let message = field('message');
    if (message === 'null') message = stringify(text(error));
    return '[' + field('name') + ',' + message + ',' + field('stack') + ',' + field('code') + ']';
  }

  function readAll(values) {
    let written = '[';
    for (let index = 0; index < values.length; index++) written += (index > 0 ? ',' : '') + read(values[index]);
    return written + ']';
  }

  const waiting = { __proto__: null };
  let requests = 0;

  function open(answer) {
    const { ok, value, code, message } = parse(answer);
    if (ok) return value;
    throw failure(code, message);
  }
  const openLater = async (answer) => open(await answer);

  /** The function that plugin code calls; an argument that may not cross fails right there. */
  const later = (name, send) => ({
    [name](...values) {
      const written = readAll(values);
      const request = ++requests;
      const answer = new PluginPromise((resolve) => {
        waiting[request] = resolve;
      });
      const refusal = send(name, request, written);
      if (refusal === undefined) return openLater(answer);
      delete waiting[request];
      return open(refusal);
    },
  })[name];
  const atOnce = (name, ask) => ({ [name]: (...values) => open(ask(name, readAll(values))) })[name];

  return {
    parse,
    read,
    describe,
    install(log, send, ask, laterNames, atOnceNames) {
      const speak = (level) => (...values) => {
        let line = '';
        for (let index = 0; index < values.length; index++) {
          if (index > 0) line += ' ';
          try {
            line += read(values[index]);
          } catch {
            line += '[unmarshalable]';
          }
        }
        log(level, line);
      };
      globalThis.console = { log: speak('log'), warn: speak('warn'), error: speak('error') };
      const host = {};
      for (const name of parse(laterNames)) host[name] = later(name, send);
      for (const name of parse(atOnceNames)) host[name] = atOnce(name, ask);
      globalThis.host = host;
    },
    /** The answer stays text until the plugin's own code takes it, so that settling runs none of that code. */
    settle(request, answer) {
      const resolve = waiting[request];
      delete waiting[request];
      if (resolve !== undefined) resolve(answer);
    },
  };
})()`;
