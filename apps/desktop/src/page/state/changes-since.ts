/** Ends the message about a booked document whose latest changes came too late to be in it. */
export const WITHOUT_LATEST_CHANGES = '，提交后的改动没有记入';

/** The values that were changed after the form had been sent. All of them may be absent. */
export function changesSince<Values extends object>(sent: Values, now: Values): Values {
  const changes = Object.entries(now).filter(([name, value]) => value !== sent[name as keyof Values]);
  return Object.fromEntries(changes) as Values;
}
