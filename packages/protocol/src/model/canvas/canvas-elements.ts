// The strict record of each kind of canvas element, for elements that the application creates or changes itself.
import { openRecord, ownEntry, z } from '../../util/schema.ts';

/**
 * A kind added here does not compile until `STORED_BY_TYPE` has a record for it; the input records
 * are then derived by walking this list.
 */
export const CANVAS_ELEMENT_KINDS = [
  'selection',
  'rectangle',
  'diamond',
  'ellipse',
  'embeddable',
  'iframe',
  'frame',
  'magicframe',
  'text',
  'image',
  'freedraw',
  'line',
  'arrow',
] as const;
type CanvasElementKind = (typeof CANVAS_ELEMENT_KINDS)[number];

type Fields = Readonly<Record<string, z.ZodType>>;

const Pair = z.tuple([z.number(), z.number()]);

/**
 * Fields of every stored kind, to which `stored` adds the `type`. A nullable field must still be
 * there: `frameId: null` is accepted, a missing `frameId` is refused. Only `customData` may be
 * left out.
 */
const common = {
  id: z.string(),
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
  /** In radians. */
  angle: z.number(),
  strokeColor: z.string(),
  backgroundColor: z.string(),
  fillStyle: z.enum(['hachure', 'cross-hatch', 'solid', 'zigzag']),
  strokeWidth: z.number(),
  strokeStyle: z.enum(['solid', 'dashed', 'dotted']),
  roundness: openRecord({ type: z.literal([1, 2, 3]), value: z.number().optional() }).nullable(),
  roughness: z.number(),
  opacity: z.number(),
  seed: z.number(),
  version: z.number(),
  versionNonce: z.number(),
  index: z.string().nullable(),
  isDeleted: z.boolean(),
  groupIds: z.array(z.string()),
  frameId: z.string().nullable(),
  boundElements: z.array(openRecord({ id: z.string(), type: z.enum(['arrow', 'text']) })).nullable(),
  updated: z.number(),
  link: z.string().nullable(),
  locked: z.boolean(),
  customData: openRecord({}).optional(),
};

const frame = { name: z.string().nullable() };

const text = {
  text: z.string(),
  fontSize: z.number(),
  fontFamily: z.number(),
  textAlign: z.string(),
  verticalAlign: z.string(),
  /** The shape or arrow that the text labels. */
  containerId: z.string().nullable(),
  originalText: z.string(),
  autoResize: z.boolean(),
  lineHeight: z.number(),
};

const Crop = openRecord({
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
  naturalWidth: z.number(),
  naturalHeight: z.number(),
});

const image = {
  fileId: z.string().nullable(),
  status: z.enum(['pending', 'saved', 'error']),
  scale: Pair,
  crop: Crop.nullable(),
};

const freedraw = {
  points: z.array(Pair),
  pressures: z.array(z.number()),
  simulatePressure: z.boolean(),
  strokeOptions: openRecord({ variability: z.enum(['variable', 'constant']), streamline: z.number() }),
};

const Binding = openRecord({ elementId: z.string(), fixedPoint: Pair, mode: z.enum(['inside', 'orbit', 'skip']) });

const Arrowhead = z.enum([
  'arrow',
  'bar',
  'circle',
  'circle_outline',
  'triangle',
  'triangle_outline',
  'diamond',
  'diamond_outline',
  'cardinality_one',
  'cardinality_many',
  'cardinality_one_or_many',
  'cardinality_exactly_one',
  'cardinality_zero_or_one',
  'cardinality_zero_or_many',
]);

const linear = {
  points: z.array(Pair),
  startBinding: Binding.nullable(),
  endBinding: Binding.nullable(),
  startArrowhead: Arrowhead.nullable(),
  endArrowhead: Arrowhead.nullable(),
};
const line = { ...linear, polygon: z.boolean() };
/**
 * Unlike the `polygon` of a line, `elbowed` may be absent, so a patch can take it off an arrow.
 */
const arrow = { ...linear, elbowed: z.boolean().optional() };

/**
 * The literal `type` lets a union pick the record by kind. `fields` is spread last, so an entry
 * there would replace a common field of the same name.
 */
const stored = <Kind extends CanvasElementKind, Fields extends z.ZodRawShape>(kind: Kind, fields: Fields) =>
  openRecord({ ...common, type: z.literal(kind), ...fields });

/**
 * `satisfies` demands a record for each kind but keeps each record's own shape in the type, which
 * a plain annotation would widen.
 */
export const STORED_BY_TYPE = {
  selection: stored('selection', {}),
  rectangle: stored('rectangle', {}),
  diamond: stored('diamond', {}),
  ellipse: stored('ellipse', {}),
  embeddable: stored('embeddable', {}),
  iframe: stored('iframe', {}),
  frame: stored('frame', frame),
  magicframe: stored('magicframe', frame),
  text: stored('text', text),
  image: stored('image', image),
  freedraw: stored('freedraw', freedraw),
  line: stored('line', line),
  arrow: stored('arrow', arrow),
} satisfies Record<CanvasElementKind, z.ZodObject>;

type StoredRecord = (typeof STORED_BY_TYPE)[CanvasElementKind];
/**
 * `Object.values` gives a plain array, but the union wants a tuple with at least one entry. The
 * cast holds because the table above is not empty.
 */
const storedRecords = Object.values(STORED_BY_TYPE) as unknown as [StoredRecord, ...StoredRecord[]];

export const canvasElementSchema = z.discriminatedUnion('type', storedRecords);
type CanvasElement = z.infer<typeof canvasElementSchema>;

/** What only the creator of an element can know; the whiteboard library has defaults for the rest. */
export const AUTHORED: Readonly<Partial<Record<CanvasElementKind, readonly string[]>>> = {
  text: ['text', 'fontSize', 'fontFamily'],
  image: ['fileId', 'status'],
  freedraw: ['simulatePressure'],
};

/**
 * The static type of all input records: `id` and `type` are known to the compiler, while the
 * fields that differ by kind are checked only at run time.
 */
const CanvasElementInput = openRecord({ id: z.string(), type: z.enum(CANVAS_ELEMENT_KINDS) });
type CanvasElementInput = z.infer<typeof CanvasElementInput>;

/**
 * Keeps the rule of each required field and lets the others be absent. A field that is given must
 * still pass its rule, so a rectangle may come without `x` but not with `x: 'left'`.
 */
function withOptionalFields(fields: Fields, required: readonly string[]): typeof CanvasElementInput {
  const rules = Object.entries(fields).map(([field, rule]) => [
    field,
    required.includes(field) ? rule : rule.optional(),
  ]);
  return openRecord(Object.fromEntries(rules)) as typeof CanvasElementInput;
}

export const INPUT_BY_TYPE = Object.fromEntries(
  CANVAS_ELEMENT_KINDS.map((kind) => {
    // `type` stays required because the union below selects by it. An image needs id, type, fileId
    // and status; a rectangle has no entry in `AUTHORED` and needs only id and type.
    const required = ['id', 'type', ...(AUTHORED[kind] ?? [])];
    return [kind, withOptionalFields(STORED_BY_TYPE[kind].shape, required)];
  }),
) as Record<CanvasElementKind, typeof CanvasElementInput>;

type InputRecords = [typeof CanvasElementInput, ...(typeof CanvasElementInput)[]];
export const canvasElementInputSchema = z.discriminatedUnion('type', Object.values(INPUT_BY_TYPE) as InputRecords);

/** An image that is added together with its bytes, whose file id the operation supplies. */
export const canvasImageInputSchema = withOptionalFields(STORED_BY_TYPE.image.shape, ['id', 'type', 'status']);

/** The fields of every kind at once: the first check of an element, before its kind's own record is looked up. */
export const canvasElementFieldsSchema = withOptionalFields(
  { ...common, type: z.enum(CANVAS_ELEMENT_KINDS), ...frame, ...text, ...image, ...freedraw, ...line, ...arrow },
  ['id', 'type'],
);

export const validateCanvasElement = (value: unknown): CanvasElement =>
  checked(canvasElementSchema, value, 'This is not a storable Excalidraw element —');

export const validateCanvasElementInput = (value: unknown): CanvasElementInput =>
  checked(
    canvasElementInputSchema,
    value,
    'This element is not one a canvas op can carry — read_canvas on an existing element of this type shows every field it needs:',
  );

function checked<T>(schema: z.ZodType<T>, value: unknown, refusal: string): T {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  // A problem with the value as a whole has an empty path, as when a string is given for an
  // element, and is listed as "(element)".
  const problems = result.error.issues.map(({ path, message }) => `${path.join('.') || '(element)'}: ${message}`);
  throw new Error(`${refusal} ${problems.join('; ')}`);
}

/** The fields that must be given to create an element of the kind. */
export function requiredFieldsFor(kind: string): string[] {
  // Only the table's own keys count, so "constructor" gives an empty list, as any unknown kind
  // does.
  const shape: Fields = ownEntry(INPUT_BY_TYPE, kind)?.shape ?? {};
  return Object.entries(shape).flatMap(([field, rule]) => (isOptional(rule) ? [] : [field]));
}

/**
 * Asks the rule itself by offering it undefined. A nullable rule accepts null but not undefined,
 * so `fileId` counts as required.
 */
const isOptional = (rule: z.ZodType): boolean => rule.safeParse(undefined).success;

/** New values for some fields of an element, and fields to take off it. */
export interface CanvasPatch {
  readonly set: Readonly<Record<string, unknown>>;
  readonly unset: readonly string[];
}

/** Refuses a patch that would leave an element of the kind unstorable. */
export function validateCanvasPatch(kind: string, { set, unset }: CanvasPatch): void {
  const shape: Fields | undefined = ownEntry(STORED_BY_TYPE, kind)?.shape;
  // An unknown kind has no record to check against, so its patch passes whatever it holds.
  if (!shape) return;
  // Fields that the record does not name are passed over, since stored elements may carry further
  // ones: `points: 7` on a rectangle is no problem.
  const problems = Object.entries(set).flatMap(([field, value]) => {
    const result = ownEntry(shape, field)?.safeParse(value);
    return result?.error ? [`${field}: ${result.error.issues.map(({ message }) => message).join(', ')}`] : [];
  });
  // Judged apart from `set`, so a field named in both can fail twice: an arrow with `points` set
  // to `[[0]]` and also unset gives two problems.
  for (const field of unset) {
    const rule = ownEntry(shape, field);
    if (rule && !isOptional(rule)) problems.push(`${field}: a ${kind} element cannot be stored without it`);
  }
  if (problems.length) {
    throw new Error(`This update would leave the element unstorable — ${problems.join('; ')}.`);
  }
}
