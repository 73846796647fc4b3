import type { StartStep } from '#main/base/subsystem'
import { withDeadline } from '#shared/base'

/** A step that hangs must not keep the window from opening; none of ours takes this long on a healthy machine. */
const STEP_LIMIT_MS = 15_000

export type StepResult = 'done' | 'failed' | 'skipped'

/**
 * Runs every step as soon as what it waits for has ended, so that independent steps overlap.
 * Never rejects: a failure is reported once and stops only the steps that need it.
 */
export async function runStart(
  steps: readonly StartStep[],
  failed: (step: string, error: unknown) => void,
): Promise<Map<string, StepResult>> {
  const results = new Map<string, StepResult>()
  const running = new Map<string, Promise<void>>()

  const ended = (step: StartStep, names: readonly string[] = []) =>
    names.map((name) => {
      const promise = running.get(name)
      if (!promise) throw new Error(`Start step "${step.name}" waits for "${name}", which does not stand before it`)
      return promise
    })

  const runStep = async (step: StartStep, before: Promise<void>[]) => {
    await Promise.all(before)
    const missing = step.needs?.find((name) => results.get(name) !== 'done')
    if (missing !== undefined) {
      results.set(step.name, 'skipped')
      console.error(`[${step.name}] пропущено: не готово «${missing}»`)
      return
    }
    const limit = step.limitMs ?? STEP_LIMIT_MS
    try {
      await withDeadline(step.run(), limit, () => {
        throw new Error(`не готово за ${limit} мс`)
      })
      results.set(step.name, 'done')
    } catch (error) {
      results.set(step.name, 'failed')
      failed(step.name, error)
    }
  }

  for (const step of steps)
    running.set(step.name, runStep(step, [...ended(step, step.needs), ...ended(step, step.after)]))
  await Promise.all(running.values())
  return results
}
