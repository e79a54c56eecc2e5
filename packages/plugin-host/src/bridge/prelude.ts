/**
 * Evaluated in one module with the plugin's own script, and before it. Gives plugin code `cvl` and `fetch`, and the host
 * the exports by which it enters the plugin. All its own names begin with two underscores.
 */
export const CVL_PRELUDE_SOURCE = /* js */ `
class __CvlDocument {
  #path;
  #text;
  #known;
  constructor(path, text) {
    this.#path = path;
    this.#text = text;
    this.#known = text;
  }
  get path() {
    return this.#path;
  }
  text() {
    return this.#text;
  }
  setText(next) {
    this.#text = String(next);
  }
  async save() {
    const text = this.#text;
    await host.workspaceSave(this.#path, text, this.#known);
    this.#known = text;
  }
}

class __CvlFetchResponse {
  #bodyText;
  constructor({ ok, status, bodyText }) {
    this.ok = ok;
    this.status = status;
    this.#bodyText = bodyText;
  }
  async text() {
    return this.#bodyText;
  }
  async json() {
    return JSON.parse(this.#bodyText);
  }
}

const __textOrNull = (value) => (value === undefined || value === null ? null : String(value));

const __cvlWorkspace = {
  async open(path) {
    const page = await host.workspaceOpen(String(path));
    return new __CvlDocument(page.path, page.text);
  },
  list: async (folder) => host.workspaceList(String(folder)),
  search: async (query) => host.workspaceSearch(String(query)),
  create: async (path, content) => void (await host.workspaceCreate(String(path), String(content))),
  delete: async (path) => void (await host.workspaceDelete(String(path))),
};
const __cvlPermissions = { scope: async (capability) => host.permissionsScope(String(capability)) };
const __cvlStorage = {
  local: {
    get: async () => host.storageLocalGet(),
    set: async (doc) => void (await host.storageLocalSet(doc === undefined ? null : doc)),
  },
};
const __cvlSettings = { get: async (name) => host.settingsGet(String(name)) };
const __cvlUi = {
  toast: async (message, kind) => void (await host.uiToast(String(message), __textOrNull(kind))),
  setStatus: async (itemId, text) => void (await host.uiSetStatus(String(itemId), String(text))),
  openPage: async (path) => void (await host.uiOpenPage(String(path))),
  openView: async (viewId) => void (await host.uiOpenView(String(viewId))),
};
const __cvlEditor = {
  setContext: async (key, value) => void (await host.editorSetContext(String(key), value === undefined ? null : value)),
};
const __cvlAssets = { text: async (path) => host.assetsText(String(path)) };
const __cvlAi = {
  prompt: async (req) => host.aiPrompt(String(req.prompt), req.schema === undefined ? null : req.schema),
};

const __watchHandlers = new Map();
const __cvlWatch = {
  async register(id, spec, handler) {
    __watchHandlers.set(String(id), handler);
    await host.watchRegister(String(id), spec);
  },
};

globalThis.cvl = {
  workspace: __cvlWorkspace,
  permissions: __cvlPermissions,
  storage: __cvlStorage,
  settings: __cvlSettings,
  ui: __cvlUi,
  editor: __cvlEditor,
  assets: __cvlAssets,
  ai: __cvlAi,
  watch: __cvlWatch,
};

globalThis.fetch = async (url, init) =>
  new __CvlFetchResponse(
    await host.fetch(
      String(url),
      init === undefined || init === null
        ? null
        : {
            method: __textOrNull(init.method),
            headers: init.headers === undefined ? null : init.headers,
            body: __textOrNull(init.body),
          },
    ),
  );

const __answerOf = async (run) => {
  try {
    const value = await run();
    return { ok: true, value: value === undefined ? null : value };
  } catch (error) {
    const isObject = typeof error === 'object' && error !== null;
    return {
      ok: false,
      code: isObject && typeof error.code === 'string' ? error.code : null,
      message: isObject && typeof error.message === 'string' ? error.message : String(error),
    };
  }
};

export async function __invokeCommand(id, ctx, args) {
  const table = typeof commands === 'undefined' || commands === null ? {} : commands;
  if (!Object.hasOwn(table, id) || typeof table[id] !== 'function') {
    return { ok: false, code: 'not-found', message: 'plugin has no command "' + id + '"' };
  }
  return __answerOf(() => table[id](ctx, args));
}

export async function __invokeExport(fn, name, args) {
  if (typeof fn !== 'function') {
    return { ok: false, code: 'not-found', message: 'plugin has no exported function "' + name + '"' };
  }
  return __answerOf(() => fn(args));
}

export async function __deliverWatch(id, event) {
  const handler = __watchHandlers.get(String(id));
  if (typeof handler !== 'function') return { delivered: false };
  await handler(event);
  return { delivered: true };
}
`;
