/**
 * A process keeps the time zone in which it was started, wherever the machine has travelled since. It looks again when this
 * variable changes, and removing one that isn't there counts as a change.
 */
export function renewTimeZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ
}
