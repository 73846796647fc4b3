import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { atLeastTimes, atMostMore, benchmark, median, percentile, sideBySide } from './support/measure.ts'
import { memoryOf } from './support/memory.ts'
import { writeSample } from './support/sample-text.ts'
import type { Figure } from './support/table.ts'
import { startBare, startTmux } from './terminals/others.ts'
import { type Ours, startOurs } from './terminals/ours.ts'
import { type Line, type Subject, shown } from './terminals/subject.ts'

const MEGABYTES = 100
const ROUNDS = 3
const KEYS = 300
/** A quick typist's pause; keys that come closer together share their way. */
const KEY_PAUSE_MS = 20
const PANES = 50
/** For programs to start. */
const SETTLE_MS = 1000
const FLOOD = 'yes "a line of a log that never ends, \u001b[32mgreen\u001b[0m and plain"'

/** From `cat` to the last line on the screen. */
async function millionsASecond(subject: Subject, path: string, characters: number) {
  const startedAt = performance.now()
  const line = subject.open(`cat '${path}'; echo E''ND; sleep 1000`)
  await shown(line, 'END')
  if ('drawn' in subject) await (subject as Ours).drawn()
  const seconds = (performance.now() - startedAt) / 1000
  await subject.close()
  return characters / seconds / 1e6
}

const echo = (line: Line) =>
  new Promise<number>((done) => {
    const startedAt = performance.now()
    line.onData(() => done(performance.now() - startedAt))
    line.write('x')
  })

/** Types into the lines by turns; answers the times of each. */
async function echoes(lines: readonly Line[]): Promise<number[][]> {
  const times = lines.map((): number[] => [])
  for (let key = 0; key < KEYS; key++) {
    for (const [at, line] of lines.entries()) times[at]!.push(await echo(line))
    await sleep(KEY_PAUSE_MS)
  }
  return times
}

/** Echoes each key at once, and never has a full line. */
const openEcho = (subject: Subject) => subject.open('stty -icanon; exec cat > /dev/null')

function echoFigures(state: string, [ours = [], bare = [], tmux = []]: number[][]): Figure[] {
  const figure = (name: string, share: number, peer: string, theirs: number[]) => ({
    what: `Echo of a key, ${state}, ${name}`,
    unit: 'ms',
    ours: percentile(ours, share),
    peer,
    theirs: percentile(theirs, share),
  })
  return [
    { ...figure('median', 0.5, 'bare pty', bare), aim: state === 'idle' ? atMostMore(5, 'ms') : undefined },
    figure('median', 0.5, 'tmux', tmux),
    figure('99 %', 0.99, 'bare pty', bare),
    figure('99 %', 0.99, 'tmux', tmux),
  ]
}

async function measureEcho(): Promise<Figure[]> {
  const subjects: Subject[] = [await startOurs(), startBare(), startTmux()!]
  const lines = subjects.map(openEcho)
  await sleep(SETTLE_MS)
  const idle = await echoes(lines)
  const flooded: number[][] = []
  for (const [at, subject] of subjects.entries()) {
    subject.open(FLOOD)
    await sleep(SETTLE_MS)
    flooded.push(...(await echoes([lines[at]!])))
    await subject.close()
  }
  return [...echoFigures('idle', idle), ...echoFigures('another pane floods', flooded)]
}

async function measureManyPanes(): Promise<Figure[]> {
  const ours = await startOurs()
  const typed = openEcho(ours)
  await sleep(SETTLE_MS)
  const memory = () => {
    globalThis.gc?.()
    return { daemon: memoryOf(ours.daemonPid), main: memoryOf(process.pid) }
  }
  const before = memory()
  const shells = Array.from({ length: PANES }, () => ours.open("PS1='ready$ ' exec bash --norc -i"))
  await Promise.all(shells.map((shell) => shown(shell, 'ready$')))
  await ours.drawn()
  const after = memory()
  const [quiet = []] = await echoes([typed])
  for (const shell of shells) shell.write('while :; do echo "line $RANDOM"; read -t 0.05; done\r')
  await sleep(SETTLE_MS)
  const [printing = []] = await echoes([typed])
  await ours.close()
  return [
    { what: `Daemon's memory of a pane, ${PANES} shells`, unit: 'MB', ours: (after.daemon - before.daemon) / PANES },
    { what: `Main process's memory of a pane, ${PANES} shells`, unit: 'MB', ours: (after.main - before.main) / PANES },
    {
      what: `Echo of a key while ${PANES} panes print`,
      unit: 'ms',
      ours: median(printing),
      peer: 'while they are quiet',
      theirs: median(quiet),
    },
  ]
}

async function measureThroughput(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-sample-'))
  const path = join(folder, 'sample.txt')
  const characters = writeSample(path, MEGABYTES)
  const speeds = await sideBySide(
    ROUNDS,
    async () => millionsASecond(await startOurs(), path, characters),
    () => millionsASecond(startTmux()!, path, characters),
  )
  rmSync(folder, { recursive: true, maxRetries: 5 })
  return [{ what: `cat of ${MEGABYTES} MB`, unit: 'M chars/s', peer: 'tmux', ...speeds, aim: atLeastTimes(1) }]
}

// Memory first, while this process is small.
await benchmark(async () => [...(await measureManyPanes()), ...(await measureEcho()), ...(await measureThroughput())])
