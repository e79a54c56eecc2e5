// What a plugin asks of the windows.
import type { EngineEvent } from '@corvelane/protocol';
import { PLUGIN_EDITOR_CONTEXT_KEY_MAX } from '@corvelane/protocol/model/plugins/plugin-editor';
import { CvlError, notFound } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { HostFunctions } from '../host-functions.ts';
import { DEFAULT_CAPS, MarshalError, utf8Length } from '../marshal.ts';
import { Pace } from '../pace.ts';
import { text, textOrNull } from './arguments.ts';
import type { BridgeContext } from './context.ts';

const TOAST_KINDS = ['info', 'success', 'error'] as const;
const EDITOR_CONTEXT_MAX_KEYS = 16;
const EDITOR_CONTEXT_CAP_BYTES = DEFAULT_CAPS.maxStringBytes;

/** Whatever interrupts the person: some at once, and then one every few seconds. */
const INTERRUPTIONS_PER_SECOND = 0.5;
/**
 * One interruption costs 2000 ms, so the group is worth 40,000 ms. After 20 at the same moment
 * `wait` is still 0; the next brings the debt to 42,000 ms, and the one after that is refused for
 * about two seconds.
 */
const INTERRUPTIONS_TOGETHER = 20;
/** A plugin that shows its progress is slowed down to what windows can keep up with. */
const UPDATES_PER_SECOND = 100;
const BYTES_PER_UPDATE = 16_384;

export function windowFunctions({ pluginId, neighbours, session }: BridgeContext): HostFunctions {
  const interruptions = new Pace(INTERRUPTIONS_PER_SECOND, INTERRUPTIONS_TOGETHER);
  const updates = new Pace(UPDATES_PER_SECOND, UPDATES_PER_SECOND);
  function interrupt(event: EngineEvent): null {
    if (interruptions.wait > 0) throw new CvlError('this plugin asks for attention too often', 'plugin-error');
    interruptions.pay();
    emit(event);
    return null;
  }
  /** Shown at once; what is slow is the answer. */
  async function update(event: EngineEvent, bytes = 0): Promise<null> {
    emit(event);
    // A share costs 10 ms. A context value of 1,048,576 bytes takes 1 + 64 shares, or 650 ms,
    // which fits into the group of 1000 ms; a second one right after it brings the debt to 1300
    // ms, and its answer waits about 300 ms.
    updates.pay(1 + bytes / BYTES_PER_UPDATE);
    const { wait } = updates;
    if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
    return null;
  }
  // May stand below the functions that use it, since neither of them is called before this line
  // has run.
  const { emit } = neighbours;
  // Meant for spreading: without an invocation the event has no `invocationId` at all, instead of
  // one that is null.
  const invocation = (): { invocationId?: string } =>
    session.invocationId === null ? {} : { invocationId: session.invocationId };
  // Without a manifest this is undefined, and the lookups below then end in `notFound`.
  const contributes = async () => (await neighbours.manifest(pluginId))?.contributes;

  return {
    async uiToast([first, second]) {
      const message = text(first, 'message');
      const wanted = textOrNull(second);
      // A text that is not among the known kinds is no error; the toast then goes out without a
      // `kind`.
      const kind = TOAST_KINDS.find((known) => known === wanted);
      return interrupt({ type: 'plugin.toast', pluginId, message, ...(kind && { kind }), ...invocation() });
    },

    async uiSetStatus([first, second]) {
      const itemId = text(first, 'itemId');
      const shown = text(second, 'text');
      // Taken before the manifest is read, by when another call may run.
      const during = invocation();
      if (!(await contributes())?.status?.some(({ id }) => id === itemId))
        throw notFound(`plugin "${pluginId}" declares no status item "${itemId}"`);
      return update({ type: 'plugin.setStatus', pluginId, itemId, text: shown, ...during }, shown.length);
    },

    async uiOpenPage([first]) {
      return interrupt({ type: 'plugin.openPage', pluginId, path: text(first, 'path') });
    },

    async uiOpenView([first]) {
      const viewId = text(first, 'viewId');
      // Checked before `interrupt`, so that an undeclared view uses up none of the allowance.
      if (!(await contributes())?.views?.some(({ id }) => id === viewId))
        throw notFound(`plugin "${pluginId}" declares no view "${viewId}"`);
      return interrupt({ type: 'plugin.openView', pluginId, viewId });
    },

    // A missing value is stored as null. Null does not free the key, which goes on counting
    // towards the limit.
    async editorSetContext([first, given = null]) {
      const key = text(first, 'key');
      if (key.length < 1 || key.length > PLUGIN_EDITOR_CONTEXT_KEY_MAX)
        throw new CvlError(
          `an editor context key must be 1 to ${PLUGIN_EDITOR_CONTEXT_KEY_MAX} characters`,
          'storage-cap',
        );
      const value = JSON.stringify(given);
      const size = utf8Length(value);
      if (size > EDITOR_CONTEXT_CAP_BYTES)
        throw new MarshalError(
          'marshal-size',
          `editor context "${key}" is over the ${EDITOR_CONTEXT_CAP_BYTES}-byte limit`,
        );
      const context = session.editorContext;
      // A key that is already held may be replaced even when all 16 are taken.
      if (!context.has(key) && context.size >= EDITOR_CONTEXT_MAX_KEYS)
        throw new CvlError(`a plugin may hold ${EDITOR_CONTEXT_MAX_KEYS} editor context keys`, 'storage-cap');
      // The old value of this key is left out because it is about to be replaced. With 600,000
      // bytes under `a` and 400,000 under `b`, a new `a` of 640,000 makes 1,040,000 and still
      // fits.
      const others = [...context].reduce((sum, [other, { bytes }]) => (other === key ? sum : sum + bytes), 0);
      if (others + size > EDITOR_CONTEXT_CAP_BYTES)
        throw new CvlError(
          `this plugin's editor context is limited to ${EDITOR_CONTEXT_CAP_BYTES} bytes in total`,
          'storage-cap',
        );
      // Nothing is awaited between the checks and this line, so two calls cannot both claim the
      // same room, and a refused call leaves the context as it was.
      context.set(key, { value, bytes: size });
      return update({ type: 'plugin.editorContext', pluginId, key, value }, size);
    },
  };
}
