/** A document that the user has to correct: the message is what he reads. */
export class BusinessValidationError extends Error {
  override readonly name: string = 'BusinessValidationError';
}
