/** Ends the news of something that is on record without its latest changes. */
export const WITHOUT_LATEST_CHANGES = '，提交后的改动没有记入';

/** What was changed after these values had been sent. All of them may be absent. */
export function changesSince<Values extends object>(sent: Values, now: Values): Values {
  const changes = Object.entries(now).filter(([name, value]) => value !== sent[name as keyof Values]);
  return Object.fromEntries(changes) as Values;
}
