/** The length of a value's JSON text, in which bytes count as the base64 text that they travel as. */
export function jsonChars(value: unknown): number {
  let ofBytes = 0;
  const text = JSON.stringify(value, (_, field: unknown) => {
    if (!(field instanceof Uint8Array)) return field;
    ofBytes += Math.ceil(field.byteLength / 3) * 4;
    return '';
  });
  return text.length + ofBytes;
}
