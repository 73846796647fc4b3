import { readdirSync, readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { configDefaults, defineConfig, type Plugin, type TestProjectInlineConfiguration } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { directImports } from './tests/direct-imports.ts'
import { quickStarts } from './tests/quick-starts.ts'

/** The order goes by size, and these files take long for theirs: the last of them would run on alone. */
const LONG = [
  'journeys/claude',
  'journeys/early-input',
  'journeys/typing',
  'journeys/choices',
  'journeys/limits',
  'journeys/agents',
  'journeys/agents-queue',
  'journeys/start-and-quit',
  'journeys/terminals',
  'journeys/iphone',
  'journeys/limit-fallback',
  'journeys/stranger',
  'journeys/dashboard',
  'journeys/everything-at-once',
  'journeys/phone-agents',
  'journeys/browser-tools',
  'copies/hostile',
  'copies/edits',
  'teams/teams',
  'tasks/projects',
  'root/own-window',
]

class LongFirst extends BaseSequencer {
  async sort(files: TestSpecification[]) {
    const isLong = ({ moduleId }: TestSpecification) => LONG.some((name) => moduleId.includes(`/${name}.test.ts`))
    const sorted = await super.sort(files)
    const rest = sorted.filter((file) => !isLong(file))
    // Files that share processes are short: they fill what is left at the end.
    const isShared = ({ project }: TestSpecification) => Number(!project.config.isolate)
    return [...sorted.filter(isLong), ...rest.sort((a, b) => isShared(a) - isShared(b))]
  }
}

const PAGES = 'src/pages/**/*.test.{ts,tsx}'

/** Modules that a test has replaced would stay so in the next file. */
const REPLACES_MODULES = /\bvi\.(?:mock|doMock)\(/
/** These start many programs and watch many folders: a process for each file costs next to nothing beside that. */
const BUSY = /^src\/(?:pages|main\/(?:base\/git|online\/hosting|project\/copies|team\/tasks))\//
const SHORT_BYTES = 9000

/** Starting a process and loading the test runner takes longer than most files, so short ones follow each other in one. */
const IN_ONE_PROCESS = readdirSync(join(import.meta.dirname, 'src'), { recursive: true, encoding: 'utf8' })
  .map((file) => `src/${file.replaceAll('\\', '/')}`)
  .filter((file) => file.endsWith('.test.ts') && !BUSY.test(file))
  .filter((file) => {
    const text = readFileSync(join(import.meta.dirname, file), 'utf8')
    return text.length < SHORT_BYTES && !REPLACES_MODULES.test(text)
  })

const unit: TestProjectInlineConfiguration['test'] = {
  include: ['src/**/*.test.{ts,tsx}', 'tests/windows/*.test.ts', 'scripts/*.test.mjs'],
  expect: { poll: { timeout: 60_000 } },
  setupFiles: ['tests/unit-setup.ts'],
  // These only end what hangs, so that no test needs its own: how long one takes depends on what runs beside it.
  testTimeout: 300_000,
  hookTimeout: 300_000,
}

const plugins = [directImports(import.meta.dirname)]

/** A single worker would get all files of a `vmForks` project at once, and run them in one context with the same modules. */
const ownContexts: Plugin = {
  name: 'own-contexts',
  configureVitest({ vitest, project }) {
    if (vitest.config.maxWorkers === 1) project.config.isolate = true
  },
}

// Only test processes load it, and not the programs that they start.
const library = quickStarts()
if (library) process.env.LD_PRELOAD = library

export default defineConfig({
  test: {
    sequence: { sequencer: LongFirst },
    // Many tests wait for git and other programs: with one worker more than cores, a tenth of the machine still rests.
    maxWorkers: availableParallelism() + 3,
    // The contexts of past files stay in a process: a fresh one takes over in time.
    vmMemoryLimit: '1GB',
    projects: [
      { plugins, test: { ...unit, name: 'unit', exclude: [...configDefaults.exclude, PAGES, ...IN_ONE_PROCESS] } },
      {
        plugins,
        test: {
          ...unit,
          name: 'UNIT',
          include: IN_ONE_PROCESS,
          isolate: false,
          setupFiles: ['tests/unit-setup.ts', 'tests/next-file.ts'],
        },
      },
      // `--project unit` means this one too: it doesn't heed the case. Most of the time of these tests went into loading
      // the page's packages, so a process reads them once and gives each file a context of its own.
      { plugins: [...plugins, ownContexts], test: { ...unit, name: 'Unit', include: [PAGES], pool: 'vmForks' } },
      {
        plugins,
        test: {
          name: 'journeys',
          // As many as `take-turn.ts` lets run, and one that is ready to follow. Vitest wants a group for each number.
          maxWorkers: availableParallelism() + 1,
          sequence: { groupOrder: 1 },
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
