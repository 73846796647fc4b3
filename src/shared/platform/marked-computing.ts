import { platform } from './platform.ts'
import type { ComputingProcess } from './types.ts'

/** What computes in the folder or below it, and was started with all of these `NAME=value`. `withNew`: see `computingIn`. */
export async function markedComputing(
  folder: string,
  marks: readonly string[],
  withNew = false,
): Promise<ComputingProcess[]> {
  const programs = (await platform.computingIn?.(folder, withNew)) ?? []
  const areMarked = await Promise.all(programs.map(({ pid }) => platform.hasEnvironment?.(pid, marks)))
  return programs.filter((_, at) => areMarked[at])
}
