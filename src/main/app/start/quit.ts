import { QUIT_DEADLINES, type Step } from '#main/base/subsystem'
import { settledWithin } from '#shared/base'

export interface QuitPlan {
  /** Hides every window at once: what follows happens out of sight. */
  hide(): void
  /** Stop everything that runs. */
  kills: readonly Step[]
  /** Write what must survive. */
  saves: readonly Step[]
  /** Kill what is left over. */
  sweep: readonly Step[]
  /** Remove the instance marker and the servers' port files, one after the other. */
  finals: readonly Step[]
  exit(code: number): void
  log?(step: string, error: unknown): void
}

/** A deadline only ends the wait: a step that has not finished goes on until the process exits. */
export async function runQuit(plan: QuitPlan, deadlines = QUIT_DEADLINES): Promise<void> {
  let exited = false
  const exit = () => {
    if (exited) return
    exited = true
    plan.exit(0)
  }
  const hard = setTimeout(exit, deadlines.hardMs)

  const run = async ({ name, run: action }: Step) => {
    try {
      await action()
    } catch (error) {
      plan.log?.(name, error)
    }
  }
  const runAll = (steps: readonly Step[], ms: number) => settledWithin(Promise.all(steps.map(run)), ms)

  try {
    plan.hide()
  } catch (error) {
    plan.log?.('hide', error)
  }
  const killed = runAll(plan.kills, deadlines.killMs)
  const saved = runAll(plan.saves, deadlines.saveMs)
  await killed
  if (exited) return
  await Promise.all([runAll(plan.sweep, deadlines.finalMs), saved])
  if (exited) return
  const finals = async () => {
    for (const step of plan.finals) await run(step)
  }
  await settledWithin(finals(), deadlines.finalMs)
  clearTimeout(hard)
  exit()
}
