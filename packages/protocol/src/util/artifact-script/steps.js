// A board reads and changes pages in steps that run one after another, each with tools of its own.
import { countCall, hasBridge } from './bridge.js';
import { change, create, list, read, readAll } from './page-tools.js';
import { hasStopped } from './stop.js';

let queue = Promise.resolve();
const keyed = new Map();
const settled = (promise) =>
  promise.then(
    () => {},
    () => {},
  );
const never = () => new Promise(() => {});

/** Runs a step in its turn. A key that is already waiting or running gives that step's promise. */
export function act(key, step) {
  if (hasStopped()) return never();
  const name = key === null || key === undefined ? null : String(key);
  if (keyed.has(name)) return keyed.get(name);
  const result = queue.then(() => run(name, step));
  queue = settled(result);
  if (name !== null) keyed.set(name, result);
  return result;
}

async function run(name, step) {
  if (hasStopped()) return never();
  const { tools, end } = stepTools();
  try {
    return await step(tools);
  } finally {
    await end();
    keyed.delete(name);
  }
}

function stepTools() {
  let hasEnded = false;
  let last = Promise.resolve();
  const inTurn =
    (tool) =>
    (...args) => {
      if (hasEnded) return Promise.reject(new Error('This step has ended.'));
      const call = last.then(() => tool(...args));
      last = settled(call);
      return call;
    };
  const end = async () => {
    for (let awaited; awaited !== last;) {
      awaited = last;
      await awaited;
    }
    hasEnded = true;
  };
  const tools = {
    change: inTurn(change),
    create: inTurn(create),
    read: inTurn(read),
    readAll: inTurn((...args) => readAll((step) => act(null, step), ...args)),
    list: inTurn(list),
  };
  return { tools: Object.freeze(tools), end };
}

/** Reloads the board when watched pages change, once for all changes that arrive before it can. */
export function watch(folders, reload) {
  if (!hasBridge()) return () => {};
  let batch = null;
  countCall();
  const stopWatching = window.cvl.watch(folders, (path) => {
    if (batch) {
      if (!batch.includes(path)) batch.push(path);
      return;
    }
    batch = [path];
    act(null, (tools) => {
      const paths = batch;
      batch = null;
      return reload(tools, paths);
    });
  });
  return () => {
    countCall();
    stopWatching();
  };
}
