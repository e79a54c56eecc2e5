/**
 * What somebody typed, laid over what others have made since of the value that it `began` with. What only one side
 * changed is taken from that side; where both changed the same, what was typed counts. Records are merged field by
 * field, and lists item by item: rows are told apart by their `id` or `key`, everything else by what it says.
 */
export function typedOver<Value>(began: Value, typed: Value, now: Value): Value {
  if (isSame(began, typed)) return now;
  const sides: List = [began, typed, now];
  if (areLists(sides)) return listOver(...sides) as Value;
  return areRecords(sides) ? (recordOver(...sides) as Value) : typed;
}

type Fields = Readonly<Record<string, unknown>>;
type List = readonly unknown[];

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof File);
const areRecords = (sides: List): sides is readonly [Fields, Fields, Fields] => sides.every(isRecord);
const areLists = (sides: List): sides is readonly [List, List, List] => sides.every(Array.isArray);

/** Whether two values say the same. A field that is absent is one that is undefined; a file is only itself. */
export function isSame(one: unknown, other: unknown): boolean {
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((item, place) => isSame(item, other[place]));
  }
  if (!isRecord(one) || !isRecord(other)) return one === other;
  return Object.keys({ ...one, ...other }).every((field) => isSame(one[field], other[field]));
}

function recordOver(began: Fields, typed: Fields, now: Fields): Fields {
  const merged = Object.keys({ ...now, ...typed }).map(
    (field) => [field, typedOver(began[field], typed[field], now[field])] as const,
  );
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
}

/** What others removed stays only where somebody has changed it. Whoever moved items has the say about their order. */
function listOver(began: List, typed: List, now: List): List {
  const mine = typed.flatMap((item) => {
    const [before, theirs] = [itemIn(began, item), itemIn(now, item)];
    if (theirs !== undefined) return [typedOver(before, item, theirs)];
    return isSame(before, item) ? [] : [item];
  });
  const theirs = now
    .filter((item) => itemIn(typed, item) !== undefined || itemIn(began, item) === undefined)
    .map((item) => itemIn(mine, item) ?? item);
  const wasMoved = !isSame(
    typed.flatMap((item) => itemIn(began, item) ?? []),
    began.filter((item) => itemIn(typed, item) !== undefined),
  );
  return wasMoved ? withOthers(mine, theirs) : withOthers(theirs, mine);
}

const itemIn = (list: List, item: unknown): unknown => list.find((other) => isOne(item, other));

/** A saved row keeps its id, while its key may be another one when the form opens again. */
function isOne(item: unknown, other: unknown): boolean {
  if (!isRecord(item) || !isRecord(other)) return isSame(item, other);
  const name = ['id', 'key'].find((field) => item[field] && other[field]);
  return name ? item[name] === other[name] : isSame(item, other);
}

/** Each of the others that the list does not have goes behind the one that it follows. */
function withOthers(list: List, others: List): List {
  const all = [...list];
  let place = 0;
  for (const item of others) {
    const known = itemIn(all, item);
    if (known === undefined) all.splice(place, 0, item);
    place = (known === undefined ? place : all.indexOf(known)) + 1;
  }
  return all;
}
