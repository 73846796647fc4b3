import headless from '@xterm/headless'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { TermModeTracker } from '#daemon/terminals'
import { untagSnapshot } from '#shared/programs/terminals'
import { screenRows } from './emulator.ts'
import { ScrollbackMirror } from './mirror.ts'
import { splitBySize } from './sized-output.ts'
import { linesOf } from './testing.ts'

const parsed = (mirror: ScrollbackMirror, paneId = 't1') =>
  new Promise<void>((resolve) => mirror.afterParsed(paneId, resolve))

async function redraw(text: string) {
  const { size, body } = untagSnapshot(text)
  const term = new headless.Terminal({ ...size, scrollback: 50_000, allowProposedApi: true })
  await new Promise<void>((done) => term.write(body, done))
  return term
}

const numbered = (count: number, start = 1) =>
  Array.from({ length: count }, (_, index) => `line ${start + index}\r\n`).join('')

afterEach(() => vi.useRealTimers())

test('a full-screen program that was made narrower shows nothing beyond the new edge', async () => {
  const mirror = new ScrollbackMirror()
  mirror.resize('t1', 40, 5)
  mirror.feed('t1', `\x1b[?1049h${'─'.repeat(20)} old hint\r\n❯`)
  mirror.resize('t1', 20, 5)
  const copy = await redraw((await mirror.snapshot('t1', () => 1))!.data)
  const shown = ['─'.repeat(20), '❯', '', '', '']
  expect([mirror.rows('t1'), screenRows(copy)]).toEqual([shown, shown])
})

describe('a snapshot', () => {
  const colours = 'plain \x1b[1;31mred\x1b[0m \x1b[48;5;22mпривет\x1b[0m 日本\r\n'

  test.each([
    { name: 'the normal screen', output: `${numbered(50)}${colours}\x1b[2A\x1b[7C` },
    { name: 'a full-screen program', output: `${numbered(50)}\x1b[?1049h\x1b[2J\x1b[5;9H${colours}\x1b[3;4H` },
    { name: 'a wrapped line', output: `${'long '.repeat(60)}\x1b[A` },
    { name: 'the cursor above a row that fills the width', output: `> \r\n${'─'.repeat(80)}\x1b[1;3H` },
  ])('reproduces $name', async ({ output }) => {
    const mirror = new ScrollbackMirror()
    mirror.resize('t1', 80, 24)
    mirror.feed('t1', output)
    const original = new headless.Terminal({ cols: 80, rows: 24, allowProposedApi: true })
    await new Promise<void>((done) => original.write(output, done))
    const copy = await redraw((await mirror.snapshot('t1', () => 7))!.data)

    expect(linesOf(copy)).toEqual(linesOf(original))
    const state = ({ buffer: { active } }: headless.Terminal) => [active.type, active.cursorX, active.cursorY]
    expect(state(copy)).toEqual(state(original))
    const cells = ({ buffer: { active } }: headless.Terminal) =>
      Array.from({ length: 24 * 80 }, (_, index) => {
        const cell = active.getLine(active.baseY + Math.floor(index / 80))?.getCell(index % 80)
        return [cell?.getChars(), cell?.getFgColor(), cell?.getBgColor(), cell?.isBold()].join()
      })
    expect(cells(copy).map((cell) => cell.replace(/^ /, ''))).toEqual(
      cells(original).map((cell) => cell.replace(/^ /, '')),
    )
  })

  test.each([
    ['a line that goes on with the gap of a tab', 'word\t\t\tword\t\tend\r\nnext'],
    ['a blank row within a line', `${'─'.repeat(80)}\x1b[2Ka\r\nnext`],
  ])('reproduces %s after its pane was made narrower', async (_, output) => {
    const mirror = new ScrollbackMirror()
    mirror.resize('t1', 40, 6)
    mirror.feed('t1', output)
    mirror.resize('t1', 28, 6)
    const copy = await redraw((await mirror.snapshot('t1', () => 1))!.data)
    expect(screenRows(copy)).toEqual(mirror.rows('t1'))
  })

  test('holds what was fed before the request and nothing after it', async () => {
    const mirror = new ScrollbackMirror()
    mirror.feed('t1', numbered(3000))
    const snapshot = mirror.snapshot('t1', () => 5)
    mirror.feed('t1', 'later')
    const { data, mark } = (await snapshot)!
    expect(mark).toBe(5)
    expect(data).toContain('line 3000')
    expect(data).not.toContain('later')
  })

  test('keeps the line in place below which the program lets nothing scroll', async () => {
    const mirror = new ScrollbackMirror()
    mirror.resize('t1', 20, 4)
    mirror.feed('t1', 'a\r\nb\r\nc\r\nstatus\x1b[1;3r\x1b[3;2H')
    const copy = await redraw(`${(await mirror.snapshot('t1', () => 1))!.data}\r\nd`)
    expect(screenRows(copy)).toEqual(['b', 'c', 'd', 'status'])
  })

  test('leaves modes to the tracker', async () => {
    const mirror = new ScrollbackMirror()
    const modes = new TermModeTracker()
    const output = '\x1b[?1049h\x1b[?1003h\x1b[?1006h\x1b[?2004hN'
    mirror.feed('t1', output)
    modes.feed(output)
    const { data } = (await mirror.snapshot('t1', () => 0))!
    expect(data).not.toMatch(/\x1b\[\?(?!1049)/)
    const { modes: restored, buffer } = await redraw(data + modes.restorePrefix({ alt: false }))
    expect(restored).toMatchObject({ mouseTrackingMode: 'any', bracketedPasteMode: true })
    expect(buffer.active.type).toBe('alternate')
  })
})

test('nobody waits for a pane that is dropped', async () => {
  const mirror = new ScrollbackMirror()
  mirror.feed('t1', numbered(20_000))
  const waits = [mirror.snapshot('t1', () => 0), mirror.serialize('t1'), mirror.serializeIfChanged('t1')]
  const fresh = mirror.freshScreen('t1')
  mirror.drop('t1')
  expect(await Promise.all(waits)).toEqual([undefined, undefined, undefined])
  expect(await fresh).toBe('')
})

test('a flood keeps neither the event loop nor the screens of other panes waiting', async () => {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now++)
  onTestFinished(() => clock.mockRestore())
  const mirror = new ScrollbackMirror()
  const flood = numbered(100_000)
  mirror.feed('flood', flood)
  mirror.feed('t1', 'a')
  await parsed(mirror)
  expect(mirror.backlog('flood')).toBeGreaterThan(flood.length * 0.9)
  mirror.drop('flood')
})

describe('a resize', () => {
  test('waits behind the output that was written for the old size', async () => {
    const mirror = new ScrollbackMirror()
    mirror.resize('t1', 20, 5)
    mirror.feed('t1', `${'a'.repeat(20)}b\r\n`)
    mirror.resize('t1', 30, 6)
    mirror.resize('t1', 40, 5)
    mirror.feed('t1', '\x1b[30Gc')
    await parsed(mirror)
    expect(mirror.screen('t1').trimEnd()).toBe(`${'a'.repeat(20)}b\n${' '.repeat(29)}c`)
    expect(await mirror.snapshot('t1', () => 0)).toMatchObject({ cols: 40, rows: 5 })
  })

  test('to less than two columns or rows is ignored', () => {
    const mirror = new ScrollbackMirror()
    mirror.resize('t1', 1, 24)
    mirror.resize('t1', 80, 1)
    expect(mirror.all()).toEqual([])
  })
})

test.each([
  { marks: [{ at: 10, cols: 80, rows: 24 }], pieces: ['80x24:100'] },
  {
    marks: [
      { at: 0, cols: 80, rows: 24 },
      { at: 50, cols: 100, rows: 30 },
      { at: 50, cols: 80, rows: 24 },
    ],
    pieces: ['80x24:100'],
  },
  {
    marks: [
      { at: 0, cols: 80, rows: 24 },
      { at: 100, cols: 90, rows: 30 },
    ],
    pieces: ['80x24:100', '90x30:0'],
  },
  { marks: [{ at: 0, cols: 1, rows: 24 }], pieces: ['undefinedxundefined:100'] },
])('a buffer is split where its terminal changed size: $pieces', ({ marks, pieces }) => {
  const split = splitBySize('x'.repeat(100), marks)
  expect(split.map(({ data, cols, rows }) => `${cols}x${rows}:${data.length}`)).toEqual(pieces)
})

test.each([
  { name: 'a blank screen', output: ' \r\n ', lineFeeds: undefined },
  { name: 'ten used rows', output: `${'x\r\n'.repeat(9)}x`, lineFeeds: 14 },
  { name: 'a nearly full screen', output: `${'x\r\n'.repeat(27)}x`, lineFeeds: 30 },
])('a new process finds an empty screen after $name', async ({ output, lineFeeds }) => {
  const mirror = new ScrollbackMirror()
  mirror.feed('t1', output)
  const sequence = await mirror.freshScreen('t1')
  expect(sequence).toBe(lineFeeds ? `\x1b[0m\x1b[r\x1b[9999;1H${'\n'.repeat(lineFeeds)}\x1b[H` : '')
  await parsed(mirror)
  expect(mirror.screen('t1').trim()).toBe('')
})

describe('saving', () => {
  const saved = async (mirror: ScrollbackMirror, paced = false) => (await mirror.serializeIfChanged('t1', paced))?.text

  test('skips what changed nothing that a history shows', async () => {
    const mirror = new ScrollbackMirror()
    mirror.feed('t1', 'text')
    expect(await saved(mirror)).toContain('text')
    mirror.feed('t1', '\x1b[5;5H\x1b]0;title\x07\x1b[?1049hfull screen')
    expect(await saved(mirror)).toBeUndefined()
    mirror.saveFailed('t1')
    expect(mirror.takeDirty()).toEqual(['t1'])
    expect(await saved(mirror)).toContain('text')
  })

  test('knows of output in a full history from a screen that looks as before', async () => {
    const mirror = new ScrollbackMirror()
    const clear = '\n'.repeat(30)
    mirror.feed('t1', `${numbered(12_000)}${clear}`)
    await saved(mirror)
    mirror.feed('t1', `\x1b[Hthe last words\x1b[9999;1H${clear}`)
    expect(await saved(mirror)).toContain('the last words')
  })

  test('brings the whole history at the end, though a save in passing was cut', async () => {
    const mirror = new ScrollbackMirror()
    mirror.setScrollback(0)
    mirror.feed('t1', numbered(12_000))
    const cut = await saved(mirror, true)
    expect(cut).toContain('line 11999\r\n')
    expect(cut).not.toContain('line 5\r\n')
    expect(await saved(mirror)).toContain('line 5\r\n')
    expect(await saved(mirror)).toBeUndefined()
  })

  test('who tries a smaller depth on the way to another one loses nothing that was printed', async () => {
    const mirror = new ScrollbackMirror()
    mirror.setScrollback(0)
    mirror.feed('t1', numbered(8000))
    await parsed(mirror)
    mirror.setScrollback(2000)
    const [shown, text] = [await mirror.snapshot('t1', () => 1), await saved(mirror)]
    mirror.setScrollback(10_000)
    mirror.feed('t1', 'next')
    for (const kept of [shown?.data, text, await saved(mirror)]) expect(kept).toContain('line 1\r\n')
  })
})

test('a mistake of who waits for the screen keeps nobody behind him waiting', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => report.mockRestore())
  const mirror = new ScrollbackMirror()
  mirror.feed('t1', 'готово')
  mirror.afterParsed('t1', () => {
    throw new Error('a mistake')
  })
  expect((await mirror.snapshot('t1', () => 1))?.data).toContain('готово')
  expect(report).toHaveBeenCalledOnce()
})

test('restored history is not announced as a screen', async () => {
  const onScreen = vi.fn()
  const mirror = new ScrollbackMirror()
  mirror.on('screen', onScreen)
  mirror.scanOften('t1', true)
  mirror.reset('t1', 'working\r\n')
  await mirror.snapshot('t1', () => 0)
  expect(onScreen).not.toHaveBeenCalled()
  mirror.feed('t1', '.')
  await mirror.snapshot('t1', () => 0)
  expect(onScreen).toHaveBeenCalledWith('t1', expect.arrayContaining(['working']), true)
})

test('the screens of agents are read at once after a quiet while, then once a second', async () => {
  const onLiveScreen = vi.fn()
  const mirror = new ScrollbackMirror()
  mirror.on('screen', onLiveScreen)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] })
  mirror.feed('t1', 'a')
  await parsed(mirror)
  expect(onLiveScreen).toHaveBeenCalledTimes(1)
  vi.setSystemTime(Date.now() - 3 * 60 * 60 * 1000) // a clock that is set right after the start of the system
  for (const text of ['b', 'c', 'd']) {
    mirror.feed('t1', text)
    await parsed(mirror)
  }
  expect(onLiveScreen).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(1000)
  expect(onLiveScreen).toHaveBeenCalledTimes(2)
  expect(onLiveScreen.mock.lastCall?.[1][0]).toMatch(/^abcd/)
})

test('what a program drew last is not taken for the state of the next one', async () => {
  const isLive: boolean[] = []
  const mirror = new ScrollbackMirror()
  mirror.on('screen', (_paneId, _rows, live) => isLive.push(live))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  for (const text of ['Allow', ' once?']) {
    mirror.feed('t1', text)
    await parsed(mirror)
  }
  mirror.feed('t1', ' Reject?')
  mirror.noteEnd('t1')
  await parsed(mirror)
  vi.advanceTimersByTime(1000)
  mirror.feed('t1', '$ ')
  await parsed(mirror)
  vi.advanceTimersByTime(1000)
  expect(isLive).toEqual([true, false, true])
})

test('the last lines are whole, plain, and as the program has redrawn them', async () => {
  const mirror = new ScrollbackMirror()
  mirror.resize('t1', 20, 5)
  mirror.feed('t1', `${numbered(30)}\r\n\x1b[31m${'слово '.repeat(6)}конец\x1b[0m\r\nидёт\rготово\x1b[K\r\n\r\n`)
  await parsed(mirror)
  expect(mirror.lastLines('t1', 4)).toEqual(['line 30', '', `${'слово '.repeat(6)}конец`, 'готово'])
  expect(mirror.lastLines('t1', 400)).toHaveLength(33)
  expect(mirror.lastLines('t2', 4)).toEqual([])
})
