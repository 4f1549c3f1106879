/** A document that the user has to correct. The message is written for the user. */
export class BusinessValidationError extends Error {
  override readonly name: string = 'BusinessValidationError';
}
