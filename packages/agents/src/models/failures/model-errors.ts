/**
 * Two refusals for a model reference that yields no client; each names its cause in the message,
 * and the second also keeps the provider's id.
 */
export class ExternalModelRefError extends Error {
  override readonly name = 'ExternalModelRefError';
  readonly code = 'external_model_ref';
  constructor(modelRef: string) {
    super(`"${modelRef}" runs through an external agent, not a language model.`);
  }
}

export class ProviderKeyMissingError extends Error {
  override readonly name = 'ProviderKeyMissingError';
  readonly providerId: string;
  constructor(providerId: string) {
    super(`No API key is set for the "${providerId}" provider.`);
    this.providerId = providerId;
  }
}
