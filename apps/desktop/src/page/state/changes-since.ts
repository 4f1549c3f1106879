/** What was changed after these values had been sent. All of them may be absent. */
export function changesSince<Values extends object>(sent: Values, now: Values): Values {
  const changes = Object.entries(now).filter(([name, value]) => value !== sent[name as keyof Values]);
  return Object.fromEntries(changes) as Values;
}
