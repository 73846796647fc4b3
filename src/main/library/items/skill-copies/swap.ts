import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { moveNew, readWithBackup, writeJsonAtomic } from '#shared/platform'

/** The steps that a test can let fail. */
export const swapOps = {
  makeFolder: (path: string) => mkdir(path, { recursive: true }),
  /** Relative links stay as they are: made absolute, they would lead into the temporary folder. */
  copy: (from: string, to: string) => cp(from, to, { recursive: true, verbatimSymlinks: true }),
  rename: moveNew,
  remove: (path: string) => rm(path, { recursive: true, force: true }),
}

interface Swap {
  target: string
  staged: string
  old: string
}

interface Note {
  /** All new copies are whole, so that what was begun can be brought to its end. */
  copied: boolean
  swaps: readonly Swap[]
}

const writeNote = (path: string, note: Note) => writeJsonAtomic(path, note, { backup: false })

export interface SkillSwapDeps {
  /** Where a swap is written down while it runs: agents load whatever lies among the skills. */
  notes: string
  /** Takes a folder that was replaced. */
  discard(old: string, target: string): Promise<unknown>
  ops?: typeof swapOps
}

const ignore = () => {}

/** Puts one folder in the place of several, in all of them or in none. */
export function createSkillSwap({ notes, discard, ops = swapOps }: SkillSwapDeps) {
  const clearUp = async (swaps: readonly Swap[], note: string) => {
    for (const { target, staged, old } of swaps) {
      await ops.remove(staged).catch(ignore)
      if (!existsSync(old)) continue
      await (existsSync(target) ? discard(old, target) : ops.rename(old, target)).catch(ignore)
    }
    // What could not be cleared away now is tried again at the next start, and takes nobody's place then.
    const isLeft = swaps.some(({ old, staged }) => existsSync(old) || existsSync(staged))
    await (isLeft ? writeNote(note, { copied: false, swaps }) : rm(note, { force: true })).catch(ignore)
  }

  async function swapIn(swaps: readonly Swap[]) {
    const done: Swap[] = []
    try {
      for (const swap of swaps) {
        if (!existsSync(swap.staged)) continue
        done.push(swap)
        if (existsSync(swap.target)) await ops.rename(swap.target, swap.old)
        await ops.rename(swap.staged, swap.target)
      }
    } catch (error) {
      for (const { target, staged, old } of done.toReversed()) {
        if (!existsSync(staged)) await ops.remove(target).catch(ignore)
        if (existsSync(old)) await ops.rename(old, target).catch(ignore)
      }
      throw error
    }
  }

  return {
    async replace(targets: readonly string[], source: string): Promise<void> {
      const nonce = `${process.pid}-${randomUUID().slice(0, 8)}`
      const distinct = targets.filter((target, index) => targets.findIndex((other) => isSame(other, target)) === index)
      const swaps = distinct.map((target) => ({
        target,
        staged: `${target}.new-${nonce}`,
        old: `${target}.old-${nonce}`,
      }))
      const note = join(notes, `${nonce}.json`)
      try {
        await writeNote(note, { copied: false, swaps })
        for (const { target, staged } of swaps) {
          await ops.makeFolder(dirname(target))
          await ops.copy(source, staged)
        }
        await writeNote(note, { copied: true, swaps })
        await swapIn(swaps)
      } finally {
        await clearUp(swaps, note)
      }
    },

    /** Brings what the application's end cut off to an end of its own. */
    async recover(): Promise<void> {
      for (const name of await readdir(notes).catch(() => [])) {
        const note = join(notes, name)
        const { value } = await readWithBackup<Note>(note)
        if (!value || !Array.isArray(value.swaps)) continue
        // The project may lie on a disk that is not there now.
        if (!value.swaps.some(({ target }) => existsSync(dirname(target)))) continue
        if (value.copied)
          await swapIn(value.swaps).catch((error) => console.error('[library] скилл не заменён:', error))
        await clearUp(value.swaps, note)
      }
    },
  }
}

const isSame = (a: string, b: string): boolean => resolve(a).toLowerCase() === resolve(b).toLowerCase()
