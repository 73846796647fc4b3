// A thread for one check of an extension.

import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '#shared/base'
import { checks } from './checks.ts'
import type { CheckJob, CheckOutcome } from './thread.ts'

async function run({ name, args }: CheckJob): Promise<CheckOutcome> {
  try {
    return { value: await (checks[name] as (...args: unknown[]) => unknown)(...args) }
  } catch (error) {
    return { error: messageOf(error) }
  }
}

parentPort?.postMessage(await run(workerData))
