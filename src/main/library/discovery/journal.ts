import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '#shared/base'
import type { DiscoveryPlan, DiscoveryRun, DiscoveryState } from '#shared/library/items'
import { isMissing, PRIVATE_FOLDER, sha256, writeJsonAtomic } from '#shared/platform'
import { isUuid } from '#shared/team/tasks'
import { digestOf } from './digest.ts'

/** What a run that has ended leaves to look at goes after two weeks; its journal stays. */
const STAGING_TTL_MS = 14 * 24 * 60 * 60 * 1000
const STAGED = /^(?:payload|(?:prepared|rollback)-\d+)$/
const ENDED: readonly DiscoveryState[] = ['failed', 'cancelled', 'active', 'interrupted']

export interface Note {
  state?: DiscoveryState
  /** Empty for the run as a whole. */
  itemId?: string
  message: string
}

const noted = (run: DiscoveryRun, { state = run.state, itemId = '', message }: Note): DiscoveryRun => ({
  ...run,
  state,
  events: [...run.events, { at: Date.now(), itemId, message }],
})

/** What a run that the last process left in the middle of something has become. */
function afterRestart(run: DiscoveryRun): Note | undefined {
  if (run.state === 'probing') {
    return { state: 'interrupted', message: 'Проверка прервана перезапуском. Ничего не запускается повторно.' }
  }
  if (run.state === 'activating') {
    const message = 'Исход активации неизвестен. Проверьте activation-intent.json и пути проекта; повтор запрещён.'
    return { state: 'unknown', itemId: run.selected, message }
  }
}

const report = (error: unknown) => console.error('[discovery]', messageOf(error))

/** All plans and runs, on disk and in memory. Each record is replaced, never changed in place. */
export function createJournal(directory: string, changed: () => void) {
  const plansFolder = join(directory, 'plans')
  const runsFolder = join(directory, 'operations')
  const quarantine = join(directory, 'quarantine')
  const plans = new Map<string, DiscoveryPlan>()
  const runs = new Map<string, DiscoveryRun>()

  const runFolder = (id: string) => {
    if (!isUuid(id)) throw new Error('Неверный ID')
    return join(runsFolder, id)
  }

  /** Parses one file; what is damaged goes out of the way and stays to be looked at. */
  async function read<T>(path: string, name: string, isSound: (value: T) => boolean): Promise<T | undefined> {
    let text: string
    try {
      text = await readFile(path, 'utf8')
    } catch (error) {
      if (!isMissing(error)) report(error)
      return
    }
    try {
      const value = JSON.parse(text) as T
      if (isSound(value)) return value
    } catch {} // not even JSON
    try {
      await mkdir(quarantine, { recursive: true, mode: PRIVATE_FOLDER })
      await rename(path, join(quarantine, `${Date.now()}-${name}`))
    } catch (error) {
      report(error) // the file stays where it is, and is passed over again next time
    }
  }

  function isPlan(plan: DiscoveryPlan, id: string): boolean {
    const { digest, ...rest } = plan
    return plan.id === id && digestOf(rest) === digest
  }

  async function prune({ id, state, events }: DiscoveryRun) {
    const last = events.at(-1)
    if (!last || !ENDED.includes(state) || Date.now() - last.at < STAGING_TTL_MS) return
    const folder = runFolder(id)
    for (const candidate of (await readdir(folder)).map((name) => join(folder, name))) {
      const staged = (await readdir(candidate).catch(() => [])).filter((name) => STAGED.test(name))
      for (const name of staged) await rm(join(candidate, name), { recursive: true, force: true })
    }
  }

  const write = (run: DiscoveryRun) => writeJsonAtomic(join(runFolder(run.id), 'run.json'), run)

  async function save(run: DiscoveryRun, note: Note): Promise<DiscoveryRun> {
    const next = noted(run, note)
    await write(next)
    runs.set(next.id, next)
    changed()
    return next
  }

  return {
    plans,
    runs,
    save,

    /** Where one candidate of a run is staged and tried. */
    candidateFolder: (runId: string, itemId: string) =>
      join(runFolder(runId), sha256(JSON.stringify(itemId)).slice(0, 16)),

    async load() {
      for (const folder of [plansFolder, runsFolder]) await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
      for (const file of await readdir(plansFolder)) {
        const id = file.replace(/\.json$/, '')
        if (!isUuid(id) || id === file) continue
        const plan = await read<DiscoveryPlan>(join(plansFolder, file), file, (value) => isPlan(value, id))
        if (plan) plans.set(id, plan)
      }
      for (const id of (await readdir(runsFolder)).filter(isUuid)) {
        const path = join(runFolder(id), 'run.json')
        const isRun = (run: DiscoveryRun) => run.id === id && Array.isArray(run.events)
        const run = await read<DiscoveryRun>(path, `${id}-run.json`, isRun)
        if (!run) continue
        const note = afterRestart(run)
        const now = note ? noted(run, note) : run
        runs.set(id, now)
        if (note) await write(now).catch(report)
        await prune(now).catch(report)
      }
    },

    async addPlan(plan: DiscoveryPlan) {
      await writeJsonAtomic(join(plansFolder, `${plan.id}.json`), plan)
      plans.set(plan.id, plan)
    },

    /** When even the journal can't be written, the pages must not believe that the run goes on. */
    giveUp(id: string, state: DiscoveryState) {
      const run = runs.get(id)
      if (run) runs.set(id, { ...run, state })
      changed()
    },
  }
}

export type Journal = ReturnType<typeof createJournal>
