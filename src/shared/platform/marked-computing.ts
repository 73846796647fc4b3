import { sharedRuns } from '#shared/base'
import { platform } from './platform.ts'
import type { ComputingProcess } from './types.ts'

/** Many panes are asked about at once, and a look goes through all programs. */
const look = sharedRuns<ComputingProcess[]>()

/** What computes in the folder or below it, and was started with all of these `NAME=value`. `withNew`: see `computingIn`. */
export async function markedComputing(
  folder: string,
  marks: readonly string[],
  withNew = false,
): Promise<ComputingProcess[]> {
  const programs = await look(`${withNew} ${folder}`, async () => (await platform.computingIn?.(folder, withNew)) ?? [])
  const areMarked = await Promise.all(programs.map(({ pid }) => platform.hasEnvironment?.(pid, marks)))
  return programs.filter((_, at) => areMarked[at])
}
