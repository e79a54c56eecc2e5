/** A bundle that cannot be installed, with every reason that was found. */
export class TemplateInvalid extends Error {
  readonly reasons: readonly string[];
  constructor(...reasons: string[]) {
    super(reasons.join(' '));
    this.reasons = reasons;
  }
}
