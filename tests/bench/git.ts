// Status and a pane's copy in a repository of 20,000 files, beside git alone; and a diff of 10,000 lines in the panel.
import { execFile } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { gitStatus } from '../../src/main/base/git/status.ts'
import { createPaneCopy, repoInfo } from '../../src/main/project/copies/creation.ts'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { SETTLED, savedState, workspace } from '../journeys/support/terminal.ts'
import { atMost, atMostTimes, benchmark, median, sideBySide } from './support/measure.ts'
import type { Figure } from './support/table.ts'

const [FOLDERS, FILES_EACH, DIFF_LINES] = [200, 100, 10_000]
const SCROLL = { ms: 3000, pixelsEach: 60 }
const CODE = 'export const price = (count: number, each: number) => Math.round(count * each * 100) / 100'

const git = (cwd: string, ...args: string[]) => promisify(execFile)('git', args, { cwd, maxBuffer: 2 ** 26 })

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function makeRepository(root: string) {
  for (let folder = 0; folder < FOLDERS; folder++) {
    mkdirSync(join(root, `part${folder}`), { recursive: true })
    for (let file = 0; file < FILES_EACH; file++) {
      writeFileSync(join(root, `part${folder}`, `file${file}.ts`), `// ${folder}/${file}\n${`${CODE}\n`.repeat(10)}`)
    }
  }
  mkdirSync(join(root, 'node_modules', 'lib'), { recursive: true })
  writeFileSync(join(root, '.gitignore'), 'node_modules/\n')
  await git(root, 'init', '-q')
  for (const setting of ['user.name bench', 'user.email bench@example.invalid', 'gc.auto 0']) {
    await git(root, 'config', ...setting.split(' '))
  }
  await git(root, 'add', '-A')
  await git(root, 'commit', '-q', '-m', 'start')
  await git(root, 'repack', '-adq')
  await git(root, 'status')
}

async function copies(root: string): Promise<Figure> {
  let made = 0
  const ours = async () => createPaneCopy((await repoInfo(root))!, `pane-${made++}`, 'w')
  const theirs = () => git(root, 'worktree', 'add', '-q', '-b', `bare-${made}`, `${root}-worktrees/bare-${made++}`)
  const figures = await sideBySide(
    5,
    () => timed(ours),
    () => timed(theirs),
  )
  return {
    what: 'a pane’s copy, 20,000 files',
    unit: 'ms',
    peer: 'git worktree add',
    ...figures,
    aim: atMostTimes(1.5),
  }
}

/** The peer runs, one after the other, the commands without which nobody gets the list, its counts and its revision. */
async function status(root: string): Promise<Figure> {
  const commands = [
    'status --porcelain=v2 -z --branch --untracked-files=all',
    'diff --numstat -z',
    'diff --numstat -z --cached',
    'rev-parse --verify HEAD',
    'ls-files --stage -z',
  ]
  const theirs = async () => {
    for (const command of commands) await git(root, '--no-optional-locks', ...command.split(' '))
  }
  const figures = await sideBySide(
    21,
    () => timed(() => gitStatus(root)),
    () => timed(theirs),
  )
  return { what: 'status, 20,000 files', unit: 'ms', peer: 'five git commands', ...figures, aim: atMostTimes(1.3) }
}

/** From the click to the picture after the one in which the lines came. */
const openDiff = (page: Page) =>
  page.evaluate(async () => {
    const picture = () => new Promise(requestAnimationFrame)
    const start = performance.now()
    document.querySelector<HTMLElement>('.changes-file')?.click()
    while (!document.querySelector('.diff-line')) await picture()
    await picture()
    return performance.now() - start
  })

const scrollDiff = (page: Page) =>
  page.evaluate(async ({ ms, pixelsEach }) => {
    const start = performance.now()
    let pictures = 0
    for (; performance.now() - start < ms; pictures++) {
      document.querySelector('.diff-lines')?.scrollBy(0, pixelsEach)
      await new Promise(requestAnimationFrame)
    }
    return (pictures * 1000) / (performance.now() - start)
  }, SCROLL)

async function diff(page: Page): Promise<Figure[]> {
  await page.getByLabel('Режим окна').getByText('Chat').click()
  await page.locator('.sidebar').getByRole('button', { name: 'Новый тред в «big»' }).click()
  await page.getByRole('button', { name: 'Изменения', exact: true }).click()
  const openings: number[] = []
  let rate = 0
  for (let round = 0; round < 5; round++) {
    await page.locator('.changes:has(.changes-file) [aria-busy="false"]').waitFor()
    openings.push(await openDiff(page))
    if (round === 0) rate = await scrollDiff(page)
    // Closed and read anew, so that no round finds it in the page.
    await page.locator('.changes-file').click()
    await page.getByRole('button', { name: 'Обновить' }).click()
  }
  const sixty = { text: '60 /s', reached: (ours: number) => ours >= 59 }
  return [
    { what: 'a diff of 10,000 lines opens', unit: 'ms', ours: median(openings), aim: atMost(300, 'ms') },
    { what: 'it scrolls, in pictures', unit: '/s', ours: rate, aim: sixty },
  ]
}

await benchmark(async (atEnd) => {
  const place = createPlace()
  atEnd(place.remove)
  const root = join(place.home, 'big')
  await makeRepository(root)
  const copyFigure = await copies(root)
  writeFileSync(
    join(root, 'part0/file0.ts'),
    Array.from({ length: DIFF_LINES }, (_, at) => `${CODE} // ${at}\n`).join(''),
  )
  const statusFigure = await status(root)

  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('big', root, [])))
  const application = await startApplication({ place })
  atEnd(application.quit)
  return [statusFigure, copyFigure, ...(await diff(application.page))]
})
