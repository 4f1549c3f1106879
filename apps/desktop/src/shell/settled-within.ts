/** What the work has come to, or 'late'. It goes on, and nobody hears of a later failure. */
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
