/** Clocks differ a little. */
const AFTER_RESET_MS = 60_000
/**
 * How long to wait when a model service can't be reached or is overloaded, by how often that has been so in a row.
 * Claude Code itself gives up after two minutes, and a short outage at night would cost the whole night.
 */
const OUTAGE_MS = [1, 2, 5, 10, 20, 30, 30, 30, 30, 30].map((minutes) => minutes * 60_000)

/**
 * When to ask a model service again that has not answered, after so many `outages` before, and what their number is then.
 * Nothing when it has been away for hours. `resetsAt`: the end of the limit at which it has refused.
 */
export function nextTry(
  outages: number,
  now: number,
  resetsAt?: number,
): { from: number; outages: number } | undefined {
  // The program may name a time that has just passed.
  if (resetsAt) return { from: Math.max(resetsAt, now) + AFTER_RESET_MS, outages: 0 }
  const ms = OUTAGE_MS[outages]
  return ms === undefined ? undefined : { from: now + ms, outages: outages + 1 }
}
