import type { UpkeepStep } from '#main/base/subsystem'

/** By then the restored panes have started. */
const AFTER_START_MS = 60_000
const DAY_MS = 86_400_000

/** Runs the steps one after the other, soon and then daily; when `mayRemove` says no that day, only those that keep. */
export function startUpkeep(steps: readonly UpkeepStep[], mayRemove: () => Promise<boolean>): void {
  async function tidy() {
    const isDue = await mayRemove().catch((error) => console.error('[upkeep]', error))
    for (const { name, run } of steps.filter(({ keeps }) => keeps || isDue)) {
      try {
        await run()
      } catch (error) {
        console.error(`[upkeep] ${name}:`, error)
      }
    }
    setTimeout(tidy, DAY_MS).unref()
  }
  setTimeout(tidy, AFTER_START_MS).unref()
}
