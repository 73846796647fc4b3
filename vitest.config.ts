import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { directImports } from './tests/direct-imports.ts'

/** The order goes by size, and these journeys take long for theirs: the last of them would run on alone. */
const LONG = [
  'claude',
  'early-input',
  'choices',
  'limits',
  'agents',
  'agents-queue',
  'start-and-quit',
  'terminals',
  'iphone',
  'limit-fallback',
]

class LongFirst extends BaseSequencer {
  async sort(files: TestSpecification[]) {
    const isLong = ({ moduleId }: TestSpecification) =>
      LONG.some((name) => moduleId.endsWith(`/journeys/${name}.test.ts`))
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))]
  }
}

const plugins = [directImports(import.meta.dirname)]

export default defineConfig({
  test: {
    sequence: { sequencer: LongFirst },
    projects: [
      {
        plugins,
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'tests/windows/*.test.ts', 'scripts/*.test.mjs'],
          expect: { poll: { timeout: 30_000 } },
          setupFiles: ['tests/unit-setup.ts'],
          testTimeout: 90_000,
          hookTimeout: 60_000,
        },
      },
      {
        plugins,
        test: {
          name: 'journeys',
          include: ['tests/journeys/**/*.test.ts'],
          expect: { poll: { timeout: 60_000, interval: 100 } },
          setupFiles: ['tests/patience.ts', 'tests/journeys/support/take-turn.ts'],
          testTimeout: 240_000,
          hookTimeout: 180_000,
        },
      },
    ],
  },
})
