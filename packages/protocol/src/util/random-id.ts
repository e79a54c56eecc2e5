const ALPHABET = '0123456789abcdefghijklmnopqrstuvwxyz';
const LENGTH = 12;

// Bytes from here up would favour the first characters of the alphabet.
const FAIR_BYTES = 256 - (256 % ALPHABET.length);

/** A new id: the prefix, then 12 lower-case letters and digits, each drawn uniformly. */
export function randomId(prefix: string): string {
  let id = '';
  while (id.length < LENGTH) {
    for (const byte of crypto.getRandomValues(new Uint8Array(LENGTH))) {
      if (byte < FAIR_BYTES && id.length < LENGTH) id += ALPHABET[byte % ALPHABET.length];
    }
  }
  return prefix + id;
}
