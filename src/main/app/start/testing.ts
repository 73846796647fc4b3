import type { Subsystems } from './subsystems.ts'

/** For tests: ends everything in the order of a quit, so that nothing writes into their folders any more. */
export async function quitAll({ all, stored }: Subsystems): Promise<void> {
  for (const phase of ['kills', 'saves', 'finals'] as const) {
    await Promise.all(all.flatMap(({ quit }) => quit?.[phase] ?? []).map(({ run }) => run()))
  }
  await stored.flush()
}
