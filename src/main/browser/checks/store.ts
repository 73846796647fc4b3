// One file for each scenario, one for the runs, and the pictures of the runs.

import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { picturesIn } from '#main/base/platform'
import { isRecord } from '#shared/base'
import {
  type BrowserCheckRun,
  type BrowserChecks,
  type BrowserScenario,
  parseBrowserScenario,
  type SavedBrowserScenario,
} from '#shared/browser'
import { readWithBackup, sha256, writeJsonAtomic } from '#shared/platform'

/** Older runs go, with their pictures: a run of a hundred steps has a hundred. */
const KEPT_RUNS = 40

export const digestOf = (scenario: BrowserScenario): string => sha256(JSON.stringify(scenario))

function storedScenario(value: unknown): SavedBrowserScenario | null {
  if (!isRecord(value)) return null
  const scenario = parseBrowserScenario(value.scenario)
  return { scenario, digest: digestOf(scenario), updatedAt: Number(value.updatedAt) || 0 }
}

const isRun = (value: unknown): value is BrowserCheckRun =>
  isRecord(value) && typeof value.id === 'string' && typeof value.state === 'string' && Array.isArray(value.events)

export function createStore(folder: string) {
  const scenarios = join(folder, 'scenarios')
  const runsFile = join(folder, 'runs.json')
  /** The runs' file is there and cannot be read: nothing takes its place. */
  let isLocked = false
  const picturesOf = (runId: string) => picturesIn(join(folder, 'pictures', runId))

  return {
    async load(): Promise<BrowserChecks> {
      const names = await readdir(scenarios).catch(() => [])
      const files = names.filter((name) => name.endsWith('.json')).map((name) => join(scenarios, name))
      const read = await Promise.all(files.map((file) => readWithBackup(file, storedScenario)))
      const { value, blocked } = await readWithBackup<unknown[]>(runsFile)
      isLocked = blocked
      const runs = Array.isArray(value) ? value.filter(isRun) : []
      // The application ended while they ran.
      for (const run of runs)
        if (run.state === 'running') Object.assign(run, { state: 'interrupted', endedAt: Date.now() })
      return { scenarios: read.flatMap((result) => result.value ?? []), runs }
    },

    saveScenario: (saved: SavedBrowserScenario) => writeJsonAtomic(join(scenarios, `${saved.scenario.id}.json`), saved),

    /** Drops the oldest from the list. */
    async saveRuns(runs: BrowserCheckRun[]): Promise<void> {
      const dropped = runs.splice(KEPT_RUNS)
      if (!isLocked) await writeJsonAtomic(runsFile, runs, { backup: false })
      for (const { id } of dropped) await rm(join(folder, 'pictures', id), { recursive: true, force: true })
    },

    /** Takes the picture over from where it lies. */
    async keepPicture(runId: string, step: number, path: string): Promise<void> {
      await picturesOf(runId).write(`${step}.png`, await readFile(path))
      await rm(path, { force: true })
    },
    readPicture: (runId: string, step: number): Promise<Buffer> => picturesOf(runId).read(`${step}.png`),
  }
}
