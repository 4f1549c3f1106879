/** Resolves with the result of the work, or with 'late'. Late work goes on, and its failure is ignored. */
export async function settledWithin<Value>(
  work: Promise<Value>,
  milliseconds: number,
): Promise<Value | 'late'> {
  const limit = Promise.withResolvers<'late'>();
  const timer = setTimeout(limit.resolve, milliseconds, 'late');
  try {
    return await Promise.race([work, limit.promise]);
  } finally {
    clearTimeout(timer);
  }
}
