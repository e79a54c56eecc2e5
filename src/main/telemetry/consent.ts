/*
 * Keeps the person's reporting choices in a JSON file, together with a random id for the
 * installation. Reading tells a missing file from an unusable one: the first gets a new consent
 * with both switches on, the second turns both off. Changing the switches reads first, so that the
 * stored id survives.
 */
import { randomUUID } from 'node:crypto';
import { isObject } from '@corvelane/protocol/util/objects';
import { record, z } from '@corvelane/protocol/util/schema';
import { IPC_BAD_PAYLOAD } from '@corvelane/shared/bad-payload';
import { writeFileAtomic } from '@corvelane/storage/atomic-write';
import { readFileIfPresent } from '@corvelane/storage/guarded-read';
import { parseJsonAs } from '@corvelane/storage/json-file';

/**
 * Data with any version but 2 does not pass and is handled like a damaged file.
 */
export const TelemetryConsent = record({
  version: z.literal(2),
  crashReports: z.boolean(),
  analytics: z.boolean(),
  /** Names this installation, and nobody, in what is reported of its use. */
  installId: z.string().min(1),
});
export type TelemetryConsent = z.infer<typeof TelemetryConsent>;

const Choices = record({ crashReports: z.boolean(), analytics: z.boolean() });
type Choices = z.infer<typeof Choices>;

/** What the person lets this device report. */
export class ConsentFile {
  readonly #path: string;
  /** For as long as no file holds another one. */
  readonly #installId = randomUUID();

  constructor(path: string) {
    this.#path = path;
  }

  async read(): Promise<TelemetryConsent> {
    try {
      const bytes = await readFileIfPresent(this.#path);
      if (!bytes) return await this.#first();
      const stored = parseJsonAs(bytes.toString('utf8'), TelemetryConsent);
      if (stored.ok) return stored.value;
      console.error(`telemetry: ${this.#path} could not be used, so nothing is reported this session`);
    } catch (error) {
      console.error(`telemetry: ${this.#path} could not be used, so nothing is reported this session`, error);
    }
    // The file itself stays untouched, so the next read tries it again.
    return this.#consent({ crashReports: false, analytics: false });
  }

  /** Stores what the page's switches say; a whole consent is not its to give. */
  async set(given: unknown): Promise<TelemetryConsent> {
    const choices = Choices.safeParse(given);
    if (!choices.success || (isObject(given) && 'version' in given)) throw new Error(IPC_BAD_PAYLOAD);
    // After an unusable file this is the id made for this object, and the write below replaces
    // that file.
    const { installId } = await this.read();
    const consent = { ...this.#consent(choices.data), installId };
    await this.#write(consent);
    return consent;
  }

  async #first(): Promise<TelemetryConsent> {
    const consent = this.#consent({ crashReports: true, analytics: true });
    // A failed save is only logged and the choice still applies; in set, a failed write rejects
    // instead.
    await this.#write(consent).catch((error: unknown) => console.warn('telemetry: the choice was not saved', error));
    return consent;
  }

  #consent(choices: Choices): TelemetryConsent {
    return { version: 2, ...choices, installId: this.#installId };
  }

  async #write(consent: TelemetryConsent): Promise<void> {
    await writeFileAtomic(this.#path, `${JSON.stringify(consent, null, 2)}\n`);
  }
}
