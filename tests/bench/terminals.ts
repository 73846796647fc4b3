import { once } from 'node:events'
import { createWriteStream, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startBare, startTmux } from './terminals/others.ts'
import { type Ours, startOurs } from './terminals/ours.ts'
import { type Line, type Subject, shown } from './terminals/subject.ts'

const FILE_MB = 100
const KEYS = 300
const KEY_GAP_MS = 5
const PANES = 50
const FLOOD = 'yes "a line of a log that never ends, \u001b[32mgreen\u001b[0m and plain"'

/** Text as builds and tests print it: words, numbers, colours, some Russian. */
async function writeSample(path: string) {
  const lines = Array.from({ length: 2000 }, (_, i) => {
    const status = i % 7 === 0 ? '\x1b[1;31mFAIL\x1b[0m' : '\x1b[32mok\x1b[0m'
    return `${status} \x1b[2m${i}\x1b[0m src/module-${i % 90}/file.ts: ${'word '.repeat(i % 16)}${i % 5 ? '' : 'готово'}\n`
  })
  const block = Buffer.from(lines.join(''))
  const file = createWriteStream(path)
  for (let size = 0; size < FILE_MB * 1e6; size += block.length) {
    if (!file.write(block)) await once(file, 'drain')
  }
  await new Promise<void>((resolve) => file.end(resolve))
  return readFileSync(path, 'utf8').length
}

/** From `cat` to the last line on the screen. */
async function measureThroughput(subject: Subject, path: string, characters: number) {
  const start = performance.now()
  const line = subject.open(`cat '${path}'; echo E''ND; sleep 1000`)
  await shown(line, 'END')
  if ('drawn' in subject) await (subject as Ours).drawn()
  const speed = characters / (performance.now() - start) / 1000
  console.log(`${subject.name}: ${speed.toFixed(1)} million characters a second from cat`)
}

/** Milliseconds from a key to its echo, ascending. */
async function echoes(line: Line) {
  const times: number[] = []
  for (let key = 0; key < KEYS; key++) {
    const start = performance.now()
    await new Promise<void>((resolve) => {
      line.onData(() => resolve())
      line.write(key % 60 === 59 ? '\r' : 'x')
    })
    times.push(performance.now() - start)
    line.onData(() => {})
    await sleep(KEY_GAP_MS)
  }
  return times.sort((a, b) => a - b)
}

const ms = (value: number) => `${value.toFixed(2)} ms`
const report = (times: number[]) =>
  `median ${ms(times[times.length >> 1]!)}, 99th percentile ${ms(times[Math.floor(times.length * 0.99)]!)}`

async function measureEcho(subject: Subject) {
  const typed = subject.open('exec cat')
  await sleep(500)
  console.log(`${subject.name}: echo of a key, idle: ${report(await echoes(typed))}`)
  subject.open(FLOOD)
  await sleep(500)
  console.log(`${subject.name}: echo of a key while another pane floods: ${report(await echoes(typed))}`)
}

const residentMb = (pid: number) =>
  Number(readFileSync(`/proc/${pid}/status`, 'utf8').match(/VmRSS:\s+(\d+)/)?.[1]) / 1024

async function manyPanes() {
  const ours = await startOurs()
  const typed = ours.open('exec cat')
  await sleep(1000)
  const memory = () => {
    globalThis.gc?.()
    return [residentMb(ours.daemonPid), residentMb(process.pid)] as const
  }
  const before = memory()
  const shells = Array.from({ length: PANES }, () => ours.open("PS1='ready$ ' exec bash --norc -i"))
  await Promise.all(shells.map((shell) => shown(shell, 'ready$')))
  await ours.drawn()
  const after = memory()
  const perPane = after.map((value, index) => `${((value - before[index]!) / PANES).toFixed(2)} MB`)
  console.log(`${PANES} shells: ${perPane[0]} a pane in the daemon, ${perPane[1]} in the main process`)
  console.log(`${PANES} shells: echo of a key while they are quiet: ${report(await echoes(typed))}`)
  for (const shell of shells) shell.write('while :; do echo "line $RANDOM"; read -t 0.05; done\r')
  await sleep(500)
  console.log(`${PANES} shells: echo of a key while all of them print: ${report(await echoes(typed))}`)
  await ours.close()
}

if (process.platform === 'linux') await manyPanes() // first, while the memory of this process is small
const folder = mkdtempSync(join(tmpdir(), 'yelto-sample-'))
try {
  const path = join(folder, 'sample.txt')
  const characters = await writeSample(path)
  for (const start of [startOurs, startTmux, startBare]) {
    for (const measure of [measureThroughput, measureEcho]) {
      const subject = await start()
      if (!subject) continue // no tmux to compare with
      await measure(subject, path, characters)
      await subject.close()
    }
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}
process.exit(0)
