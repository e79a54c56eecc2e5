/**
 * Evaluated in one module with the plugin's editor script, and before it. Gives the script `cvl.editor`, and the window the
 * export by which it enters the plugin. All its own names begin with two underscores.
 */
export const TYPING_PRELUDE_SOURCE = /* js */ `
const __onTypeHandlers = [];

globalThis.cvl = {
  editor: {
    onType(handler) {
      if (typeof handler !== 'function') throw new TypeError('cvl.editor.onType expects a function');
      __onTypeHandlers.push(handler);
    },
    text: () => host.editorText(),
    context(key) {
      const value = host.editorContext(String(key));
      return value === null ? undefined : JSON.parse(value);
    },
  },
};

export function __onType(change) {
  for (const handler of __onTypeHandlers) {
    const edit = handler(change);
    if (edit === null || edit === undefined) continue;
    const { from, to, insert } = edit;
    const isEdit = Number.isFinite(from) && Number.isFinite(to) && typeof insert === 'string';
    return isEdit ? { from, to, insert } : {};
  }
  return null;
}
`;
