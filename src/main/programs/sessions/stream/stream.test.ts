import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, closeSync, openSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { AT_ONCE_BYTES, parseJson } from '#main/base/timing'
import { createStore, jsonLines, linesOfFile } from '../testing.ts'
import { readJsonLines } from './read-lines.ts'
import { appendLines, encodeLines, sweepDrafts, writeWhole } from './write-lines.ts'

const LONG = 'x'.repeat(AT_ONCE_BYTES + 1)

it('reads lines across chunks, and tells a cut last line from one that only lacks its line feed', async () => {
  const { put } = createStore()
  const records = [{ a: 1 }, { long: 'я'.repeat(1_500_000) }, ...Array.from({ length: 3 }, () => ['ё'.repeat(200_000)])]
  const sound = `\uFEFF${jsonLines([...records, '', 'мусор', '{"crlf":1}\r'])}`
  for (const [last, value, cutBytes] of [
    ['{"b":2}', { b: 2 }, 0],
    ['{"b":', undefined, 5],
  ] as const) {
    const values: unknown[] = []
    const read = await readJsonLines(put('lines', sound + last), (line) => values.push(line))
    expect(values).toEqual([...records, undefined, { crlf: 1 }, value])
    expect(read).toEqual({ bytes: Buffer.byteLength(sound + last), lines: 9, cutBytes })
  }
})

it('lets other work in while one long line is read or written', async () => {
  // Every look at the clock finds the slice used up.
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100))
  async function turnsDuring(work: () => Promise<unknown>) {
    let turns = 0
    const count = () => {
      turns++
      next = setImmediate(count)
    }
    let next = setImmediate(count)
    await work()
    clearImmediate(next)
    return turns
  }
  const record = { text: LONG.repeat(10) }
  expect(await turnsDuring(() => parseJson(Buffer.from(JSON.stringify(record))))).toBeGreaterThanOrEqual(10)
  const written = async () => {
    for await (const _chunk of encodeLines([record]));
  }
  expect(await turnsDuring(written)).toBeGreaterThanOrEqual(10)
  clock.mockRestore()
})

it('shows a new file only when it is whole, and leaves nothing of one that failed or whose writer died', async () => {
  const { home, put } = createStore()
  put('.yelto-999999999-ab.part', 'of a dead process')
  const path = join(home, 'session.jsonl')
  function* records(fails: boolean) {
    for (let count = 0; count < 10; count++) yield { LONG }
    expect(readdirSync(home)).not.toContain('session.jsonl')
    if (fails) throw new Error('сбой')
  }
  await expect(writeWhole(path, encodeLines(records(true)))).rejects.toThrow('сбой')
  expect(readdirSync(home)).toEqual([])
  await writeWhole(path, encodeLines(records(false)))
  expect([readdirSync(home), linesOfFile(path).length]).toEqual([['session.jsonl'], 10])
  put('2026/12/.yelto-999999999-ab.part', 'of a dead process')
  put(`2026/12/.yelto-${process.pid}-ab.part`, 'of a live one')
  await sweepDrafts(home, true)
  expect(readdirSync(join(home, '2026/12'))).toEqual([`.yelto-${process.pid}-ab.part`])
})

it('writes no half of a character', async () => {
  const path = createStore().put('file', '')
  await appendLines(path, [['😀'.slice(0, 1), '\\ud83d', '😀']])
  expect(linesOfFile(path)).toEqual([['\uFFFD', '\\ud83d', '😀']])
})

it('adds to a file in one step, by a copy that keeps its bytes and rights', async () => {
  const { home, put } = createStore()
  const path = put('file', '"own"')
  chmodSync(path, 0o640)
  const before = statSync(path)
  const much = Array.from({ length: 6 }, (_, at) => [at, LONG])
  expect(await appendLines(path, much)).toEqual({ closedLine: true })
  const { ino, mode } = statSync(path)
  expect([ino === before.ino, mode, readdirSync(home)]).toEqual([false, before.mode, ['file']])
  expect(readFileSync(path, 'utf8') === jsonLines(['"own"', ...much])).toBe(true)
})

it.skipIf(process.platform !== 'linux')('loses nothing that a running program writes into the file later', async () => {
  const path = createStore().put('file', '"own"\n')
  const output = openSync(path, 'a')
  const program = spawn('cat', { stdio: ['pipe', output, 'ignore'] })
  closeSync(output)
  const ended = once(program, 'close')
  await appendLines(path, ['ours']).finally(() => program.stdin?.end('"later"\n'))
  await ended
  expect(linesOfFile(path)).toEqual(['own', 'ours', 'later'])
})
