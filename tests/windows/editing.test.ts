// @vitest-environment happy-dom

// One user with two windows, and agents and git that write the same files. Everything that he typed must be on disk, in a
// draft or given up by himself, and nobody's text may be written over unseen.

import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { createFiles } from '#main/project/files'
import { removeFolder } from '../remove-folder.ts'

const SEED = Number(process.env.SEED ?? 7)
const STEPS = Number(process.env.STEPS ?? 200)
const QUICKLY = { interval: 5, timeout: 30_000 }
const FILES = ['a.txt', 'б.txt']

/** Numbers that are the same at every run. */
function randomFrom(seed: number) {
  let state = seed
  return (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return Math.floor((state / 2_147_483_648) * below)
  }
}

const folder = mkdtempSync(join(tmpdir(), 'editing-'))
afterAll(() => removeFolder(folder))
const onDisk = (path: string) => {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return undefined
  }
}

const versionOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs

/** The modules of one page. */
async function openWindow() {
  vi.resetModules()
  const { useFiles } = await import('../../src/pages/project/files/documents.ts')
  const { shareDrafts } = await import('../../src/pages/project/files/common-drafts.ts')
  onTestFinished(shareDrafts())
  return useFiles.getState
}

test('two windows, agents and git write the same files for long, and nothing is lost or written over unseen', async () => {
  await mkdir(folder, { recursive: true })
  const random = randomFrom(SEED)
  /** What stands on disk, by everybody's own account. */
  const expected = new Map<string, string | undefined>()
  const paths = FILES.map((name) => join(folder, name))
  const put = (path: string, text: string) => {
    const before = versionOf(path)
    // On many systems the times of files go on only every few milliseconds, and two changes within one look like none.
    do {
      writeFileSync(path, text)
    } while (versionOf(path) === before)
    expected.set(path, text)
  }
  for (const path of paths) put(path, `begin ${path}\n`)

  const { requests } = createFiles({ userData: folder, settings: {} as never, trash: async () => {} })
  const { 'fs:read': fsRead, 'fs:stat': fsStat, 'fs:write': fsWrite } = requests
  fakeBridge({
    fsRead,
    fsStat,
    async fsWrite(path: string, text: string, version?: number) {
      const before = onDisk(path)
      const written = await fsWrite(path, text, version)
      if (written.ok) {
        expect(before, 'written over unseen').toBe(expected.get(path))
        expected.set(path, text)
      }
      return written
    },
  })
  const windows = [await openWindow(), await openWindow()]
  for (const window of windows) for (const path of paths) await window().open(path)

  /** By path: what the user has typed and neither saved nor given up. */
  const typed = new Map<string, string>()
  const caughtUp = (path: string) =>
    vi.waitFor(async () => {
      for (const window of windows) await window().follow(path)
      const [one, other] = windows.map((window) => window().docs[path])
      expect([other?.text, other?.saved]).toEqual([one?.text, one?.saved])
    }, QUICKLY)

  for (let step = 0; step < STEPS; step++) {
    const path = paths[random(paths.length)]!
    const files = windows[random(windows.length)]!
    const doc = () => files().docs[path]!
    const action = random(10)
    if (action < 4) {
      await caughtUp(path)
      if (doc().mtime < 0) continue
      files().edit(path, `${doc().text}typed ${step}\n`)
      typed.set(path, doc().text)
    } else if (action < 6) {
      await files().save(path)
      if (!doc().conflict && typed.has(path)) {
        expect(onDisk(path)).toBe(typed.get(path))
        typed.delete(path)
      }
    } else if (action === 6) {
      put(path, `${onDisk(path) ?? ''}agent ${step}\n`)
    } else if (action === 7) {
      // A formatter, or git there and back.
      const text = onDisk(path)
      if (text !== undefined) put(path, text)
    } else if (action === 8) {
      const away = `${path}.away`
      if (onDisk(path) === undefined) continue
      await rename(path, away)
      await files().follow(path)
      await rename(away, path)
    } else if (random(2) && typed.has(path)) {
      await caughtUp(path)
      await files().discard(path)
      typed.delete(path)
      expect(doc().text).toBe(onDisk(path))
    } else if (doc().conflict) {
      await caughtUp(path)
      await files().save(path, true)
      if (!doc().conflict) typed.delete(path)
    }
    await caughtUp(path)
    // Nobody types in two windows within a millisecond.
    await new Promise((resolve) => setTimeout(resolve, 2))
    const shown = windows.map((window) => window().docs[path]?.text)
    const wanted = typed.get(path) ?? onDisk(path)
    expect(shown, `step ${step}`).toEqual([wanted, wanted])
    expect(onDisk(path)).toBe(expected.get(path))
  }
})
