// A project of 50,000 files in the real application: search, quick open, a long folder and a long file. And the search
// for secrets, whose time must grow no faster than the text.
import { execFile } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { findSecrets, SECRET_PATTERNS } from '#shared/secrets'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { SETTLED, savedState, workspace } from '../journeys/support/terminal.ts'
import { atMost, atMostTimes, benchmark, median, sideBySide } from './support/measure.ts'
import type { Figure } from './support/table.ts'

const ROUNDS = 5
const MB = 1_000_000

const code = (seed: number, lines: number) =>
  Array.from({ length: lines }, (_, at) => `export const value${seed}_${at} = compute('строка', ${at}) // note\n`).join(
    '',
  )

async function makeProject(root: string) {
  const write = (folder: string, count: number, seed: number) => {
    mkdirSync(join(root, folder), { recursive: true })
    // Few different texts: git would spend the time on storing them.
    for (let at = 0; at < count; at++) writeFileSync(join(root, folder, `widget-${seed + at}.ts`), code(at % 20, 20))
  }
  for (let at = 0; at < 2000; at++) write(`packages/part-${at % 50}/src/module-${at}`, 20, at * 20)
  write('wide', 10_000, 40_000)
  writeFileSync(join(root, 'small.txt'), 'needle иголка\n')
  for (let at = 0; at < ROUNDS; at++) writeFileSync(join(root, `long-${at}.ts`), code(at, 31_500))
  for (const args of [['init'], ['add', '.']]) await promisify(execFile)('git', args, { cwd: root })
}

function timeOfGit(root: string, query: string) {
  const start = performance.now()
  const options = { cwd: root, env: { ...process.env, LC_ALL: 'C.UTF-8' } }
  return promisify(execFile)('git', ['grep', '-n', '-I', '--untracked', '-i', '-F', query], options).then(
    () => performance.now() - start,
  )
}

/** From the page's question to its answer. */
const timeOfAsking = (page: Page, root: string, query: string, inContent: boolean) =>
  page.evaluate(
    async (asked) => {
      const start = performance.now()
      const found = asked.inContent
        ? (await yelto.fsSearch(asked.root, asked.query, { limit: 80 }))?.hits
        : await yelto.fsFindFiles(asked.root, asked.query, 80)
      if (!found?.length) throw new Error(`Nothing found for "${asked.query}"`)
      return performance.now() - start
    },
    { root, query, inContent },
  )

/** From a click on a row of the tree to the picture in which an element of `selector` holds `text`. */
const timeOfOpening = (page: Page, row: string, selector: string, text: string) =>
  page.getByRole('button', { name: row, exact: true }).evaluate(
    async (button: HTMLElement, wanted) => {
      const start = performance.now()
      button.click()
      const shown = () =>
        [...document.querySelectorAll(wanted.selector)].some((it) => it.textContent?.includes(wanted.text))
      do await new Promise(requestAnimationFrame)
      while (!shown())
      await new Promise((resolve) => setTimeout(resolve))
      return performance.now() - start
    },
    { selector, text },
  )

const HOSTILE = [
  'a.',
  'a://b:',
  'eyJ-',
  '-----BEGIN PRIVATE KEY-----',
  '1 ',
  'token ',
  'AAA=',
  'a@',
  ' ',
  'sk-',
  '"token":"',
]

function secretsFigure(what: string, pieces: string[]): Figure {
  const enabled = SECRET_PATTERNS.map(({ id }) => id)
  const time = (piece: string, size: number) => {
    const text = Buffer.from(piece.repeat(size / piece.length)).toString()
    const start = performance.now()
    findSecrets(text, { enabled })
    return performance.now() - start
  }
  const [, slowest] = pieces.map((piece) => [time(piece, 10 * MB), piece] as const).sort(([a], [b]) => b - a)[0]!
  const usualTime = (size: number) => median([1, 2, 3].map(() => time(slowest, size)))
  const [ours, theirs] = [usualTime(10 * MB), 10 * usualTime(MB)]
  return { what: `findSecrets, 10 MB ${what}`, unit: 'ms', ours, peer: '10 × 1 MB', theirs, aim: atMostTimes(2) }
}

await benchmark(async (atEnd) => {
  const figures = [secretsFigure('of code', [code(1, 100)]), secretsFigure('of the worst hostile text', HOSTILE)]
  const place = createPlace()
  atEnd(place.remove)
  const root = join(place.home, 'project')
  await makeProject(root)
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('w1', root, [{ id: 'f1', agent: 'files', title: 'Файлы' }])))
  const { page, quit } = await startApplication({ place })
  atEnd(quit)
  const add = (what: string, ours: number, most?: number) =>
    figures.push({ what, unit: 'ms', ours, aim: most ? atMost(most, 'ms') : undefined })

  add('the first file, with loading the editor', await timeOfOpening(page, 'small.txt', '.cm-line', 'needle'))
  for (const query of ['needle', 'ИГОЛКА']) {
    const ours = () => timeOfAsking(page, root, query, true)
    const times = await sideBySide(ROUNDS, ours, () => timeOfGit(root, query))
    figures.push({
      what: `search for "${query}" in 50,000 files`,
      unit: 'ms',
      peer: 'git grep',
      ...times,
      aim: atMostTimes(1.3),
    })
  }

  add('quick open: listing the files, at the focus', await timeOfAsking(page, root, '', false))
  const keys: number[] = []
  for (const typed of ['widget-39999', 'p49srcm1999']) {
    for (let length = 1; length <= typed.length; length++)
      keys.push(await timeOfAsking(page, root, typed.slice(0, length), false))
  }
  add('quick open: the slowest key', Math.max(...keys), 50)

  const [folders, files]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    files.push(await timeOfOpening(page, `long-${round}.ts`, '.cm-line', `value${round}_0`))
  }
  for (let round = 0; round < ROUNDS; round++) {
    folders.push(await timeOfOpening(page, 'wide', '.files-row', 'widget-40000'))
    await page.getByRole('button', { name: 'wide', exact: true }).click()
  }
  add('a folder of 10,000 entries', median(folders), 200)
  add('a file of 2 MB', median(files), 200)
  return figures
})
