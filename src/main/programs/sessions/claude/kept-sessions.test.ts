import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { keepClaudeSessions } from './kept-sessions.ts'

const DAY_MS = 86_400_000

/** A store whose sessions are named by their age in days. */
function storeOf(...ages: string[]) {
  const home = mkdtempSync(join(tmpdir(), 'kept-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const project = join(home, 'projects', '-shop')
  mkdirSync(project, { recursive: true })
  for (const age of ages) {
    const path = join(project, `${age}.jsonl`)
    writeFileSync(path, '{}\n')
    const time = new Date(Date.now() - Number.parseFloat(age) * DAY_MS)
    utimesSync(path, time, time)
  }
  const timeOf = (name: string) => statSync(join(project, name)).mtimeMs
  return {
    home,
    settings: (settings: object) => writeFileSync(join(home, 'settings.json'), JSON.stringify(settings)),
    /** the latest first */
    seen: () =>
      readdirSync(project)
        .sort((one, other) => timeOf(other) - timeOf(one))
        .map((name) => [name.replace('.jsonl', ''), Math.round((Date.now() - timeOf(name)) / DAY_MS)]),
  }
}

test('wanted sessions never seem old enough for Claude Code to delete them, and keep their order', async () => {
  const { home, settings, seen } = storeOf('40', '25', '29 unwanted', '3', '60', '9')
  settings({ model: 'opus' })
  for (let day = 0; day < 2; day++) await keepClaudeSessions((id) => !id.endsWith('unwanted'), home)
  expect(seen()).toEqual([
    ['3', 3],
    ['9', 9],
    ['25', 10],
    ['40', 10],
    ['60', 10],
    ['29 unwanted', 29],
  ])
})

test('who has chosen himself when Claude Code deletes sessions has his way', async () => {
  const { home, settings, seen } = storeOf('40')
  settings({ cleanupPeriodDays: 50 })
  await keepClaudeSessions(() => true, home)
  expect(seen()).toEqual([['40', 40]])
})
