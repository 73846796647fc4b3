import { setTimeout as pause } from 'node:timers/promises'
import { type ComputingProcess, markedComputing, platform } from '#shared/platform'

const LOOK_EVERY_MS = 2000
/** A server that has built the project before rests for most of such a time, unlike a training. */
const ROUND_MS = 10_000
/** What is about to end, as a last run of the tests, has ended by then. */
const ENDS_WITHIN_MS = 60_000

const namesOf = (programs: readonly ComputingProcess[]) => [...new Set(programs.map(({ name }) => name))]

/**
 * The agent's own program has computed for most of a short turn. This process has started it, and its servers of tools are in its
 * group; the commands that it runs have groups of their own.
 */
async function withoutAgent(programs: ComputingProcess[]): Promise<ComputingProcess[]> {
  if (programs.length === 0) return []
  const all = (await platform.runningProcesses?.()) ?? []
  const started = new Set(all.filter(({ ppid }) => ppid === process.pid).map(({ pid }) => pid))
  return programs.filter(({ group }) => !started.has(group))
}

/**
 * The names of what the chat's agent has left computing in its copy, such as a training that it has not waited for. Tells by
 * `onWait` what it has to wait for.
 */
export async function leftComputing(
  folder: string,
  chatId: string,
  signal: AbortSignal,
  onWait: (names: string[]) => unknown,
): Promise<string[]> {
  const begun = Date.now()
  let roundBegan = 0
  let before = new Map<number, number>()
  for (;;) {
    // A system that can't tell holds nothing up.
    const programs = await markedComputing(folder, [`YELTO_CHAT_ID=${chatId}`], true)
      .then(withoutAgent)
      .catch(() => [])
    if (programs.length === 0) return []
    if (roundBegan === 0) await onWait(namesOf(programs))
    const now = Date.now()
    const passed = now - roundBegan
    if (passed >= ROUND_MS) {
      // A build starts new programs all the time.
      const isBusy = ({ pid, computedMs }: ComputingProcess) =>
        computedMs - (before.get(pid) ?? Number.NEGATIVE_INFINITY) >= passed / 4
      const busy = programs.filter(isBusy)
      if (busy.length === 0 || now - begun >= ENDS_WITHIN_MS) return namesOf(busy)
      roundBegan = now
      before = new Map(programs.map(({ pid, computedMs }) => [pid, computedMs]))
    }
    await pause(LOOK_EVERY_MS, undefined, { signal })
  }
}
