import type { UpkeepStep } from '#main/base/subsystem'

/** By then the restored panes have started. */
const AFTER_START_MS = 60_000
const DAY_MS = 86_400_000
/** One timer of a day would stand still while the machine sleeps, and what keeps files would come too late. */
const LOOK_MS = 300_000

/** Runs the steps one after the other, soon and then daily; when `mayRemove` says no that day, only those that keep. */
export function startUpkeep(steps: readonly UpkeepStep[], mayRemove: () => Promise<boolean>): void {
  let ranAt = 0
  async function tidy() {
    if (Math.abs(Date.now() - ranAt) >= DAY_MS) await runAll()
    setTimeout(tidy, LOOK_MS).unref()
  }
  async function runAll() {
    ranAt = Date.now()
    const isDue = await mayRemove().catch((error) => console.error('[upkeep]', error))
    for (const { name, run } of steps.filter(({ keeps }) => keeps || isDue)) {
      try {
        await run()
      } catch (error) {
        console.error(`[upkeep] ${name}:`, error)
      }
    }
  }
  setTimeout(tidy, AFTER_START_MS).unref()
}
