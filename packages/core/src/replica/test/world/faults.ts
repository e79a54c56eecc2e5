// What has to hold when all is quiet, told in short where it does not.
import { isPagePath, isUnderFolder } from '@corvelane/protocol';
import type { CloudWorkspace } from '../../../../../../e2e/stand-ins/cloud/cloud.ts';
import { cloudContents } from '../other-device.ts';
import { shownAt } from './drawings.ts';
import { type Ledger, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';

/**
 * Answers with a set, so a fault that shows on several machines or in several words is told once.
 * All machines are read before any word is judged, because a word missing on one may be kept on
 * another.
 */
export async function faultsOf(
  workspace: CloudWorkspace,
  machines: readonly Machine[],
  ledger: Ledger,
): Promise<Set<string>> {
  const found = new Set<string>();
  const cloud = shownIn(workspace);
  // The words that can be found without old versions: in the cloud's files and its trash, and,
  // added below, in each machine's files, set-aside texts and trash.
  const current = new Set([...Object.values(cloud), ...workspace.trashedTexts()].flatMap(wordsIn));
  for (const machine of machines) {
    for (const fault of differences(machine, cloud, ledger)) found.add(fault);
    const { engine, registry } = machine.device;
    for (const { command, code } of registry.refused()) found.add(`refused: ${command.kind} ${code}`);
    const setAside = await Promise.all((await engine.recovery.list()).map(({ id }) => engine.recovery.readText(id)));
    // With a single writer there is nothing to conflict with, so any text set aside counts as a
    // fault.
    if (ledger.hadOneWriter && setAside.length > 0) found.add('set aside though nobody else wrote');
    const trashed = await Promise.all((await engine.trash.list()).map(({ id }) => engine.trash.readBytes(id)));
    const kept = trashed.map((entry) => Buffer.from(entry?.bytes ?? []).toString());
    for (const word of [...machine.contents().values(), ...setAside, ...kept].flatMap(wordsIn)) current.add(word);
  }
  const histories = machines.flatMap(({ device }) => device.engine.checkpoints.list());
  // Old versions of the cloud, and both sides of every checkpoint on the devices.
  const ever = new Set([...everIn(workspace), ...histories.flatMap(({ before, after }) => wordsIn(before + after))]);
  for (const word of ledger.written) {
    // A word found only in a checkpoint is a fault unless it was overwritten on purpose. One found
    // nowhere is lost even then; only `letGo` excuses that.
    if (current.has(word) || ledger.letGo.has(word)) continue;
    if (!ever.has(word)) found.add('a text is lost');
    else if (!ledger.overwritten.has(word)) found.add('a text is in an old version only');
  }
  return found;
}

/** What the cloud holds, as its files show it. */
export const shownIn = (workspace: CloudWorkspace): Record<string, string | null> =>
  Object.fromEntries(
    Object.entries(cloudContents(workspace)).map(([path, text]) => [path, text === null ? null : shownAt(path, text)]),
  );

/** All that the cloud ever had, old versions included. */
export function everIn({ state }: CloudWorkspace): Set<string> {
  // Goes through all resources in the state, and through both their histories and their stored
  // versions.
  const resources = [...state.resources.values()];
  const texts = resources.flatMap(({ history, versions }) => [
    ...history.map(({ after }) => after),
    ...versions.map(({ blob }) => blob.bytes.toString()),
  ]);
  return new Set(texts.flatMap(wordsIn));
}

/**
 * Compares in both directions: first each path here with the cloud, then each path of the cloud
 * with what is here.
 */
function* differences(machine: Machine, cloud: Record<string, string | null>, ledger: Ledger): Generator<string> {
  const marked = machine.device.registry.unsynced().map(({ path }) => path);
  // An excluded or unsynced path covers all that is below it, and is left out of both comparisons.
  const isOut = (path: string): boolean =>
    [...machine.excluded, ...marked].some((folder) => isUnderFolder(folder, path));
  const here = machine.contents();
  const what = (text: string | null): string => (text === null ? ' (a folder)' : '');
  for (const [path, text] of here) {
    const words = wordsIn(text);
    // Keeps each repeat after the first: in p, q, p the last stands at 2 but is first found at 0.
    // This is checked for paths that do not sync as well.
    const doubled = words.filter((word, at) => words.indexOf(word) !== at);
    if (doubled.some((word) => !ledger.mayBeDoubled(word))) yield 'a text is doubled';
    if (isOut(path)) continue;
    if (words.some((word) => ledger.gone.has(word))) yield 'a deleted file is back';
    // A file without bytes never leaves its device.
    if (text === '' && !isPagePath(path)) continue;
    // Asks for the key, because a folder's value is null and an empty page's is an empty text. A
    // folder here where the cloud has a file is told as a difference.
    if (!(path in cloud)) yield `only in a folder${what(text)}`;
    else if (cloud[path] !== text) yield `${isPagePath(path) ? 'a page' : 'a file'} differs`;
  }
  for (const [path, text] of Object.entries(cloud)) {
    // A file or page that is empty in the cloud may be missing here; a folder may not, since its
    // value is null.
    if (!isOut(path) && !here.has(path) && text !== '') yield `missing in a folder${what(text)}`;
  }
}
