import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createStateStore } from './state-store.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'state-'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  removeFolder(folder)
})

const FILES = ['state.json', 'state.json.bak', 'state.json.start'] as const
const at = (name: string) => join(folder, name)
const text = (name: string = FILES[0]) => readFileSync(at(name), 'utf8')
const state = (id: string) => ({
  version: 1,
  workspaces: [{ id, root: '/w', panes: [{ id: 'p' }] }],
  activeWorkspaceId: id,
})
const UNREADABLE = /^Не удалось прочитать сохранённые проекты и резервную копию/

const LOOKS = {
  good: (name: string) => JSON.stringify(state(name)),
  cut: (name: string) => JSON.stringify(state(name)).slice(0, -9),
  shapeless: () => '{"workspaces": [{"id": 5, "root": "", "panes": []}]}',
  missing: () => undefined,
}
const looks = Object.keys(LOOKS) as (keyof typeof LOOKS)[]

describe('saved state', () => {
  it('is written within two seconds, again and again, while changes never pause', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const store = createStateStore(folder)
    for (const round of ['first', 'second']) {
      for (let ms = 0; ms < 2000; ms += 100) {
        store.saveState(state(round))
        vi.advanceTimersByTime(100)
      }
      // The clock stands still from here on.
      while (!existsSync(at('state.json')) || !text().includes(round)) await setImmediate()
    }
  })

  it.each(looks.flatMap((main) => looks.flatMap((backup) => looks.map((start) => [main, backup, start] as const))))(
    'loads from %s, %s, %s',
    async (...found) => {
      const before = found.map((look, index) => LOOKS[look](FILES[index]!))
      for (const [index, content] of before.entries()) {
        if (content === undefined) continue
        writeFileSync(at(FILES[index]!), content)
        utimesSync(at(FILES[index]!), 0, 0) // none is newer than another
      }
      const store = createStateStore(folder)
      const chosen = FILES[found.indexOf('good')]

      if (chosen) expect(await store.loadState()).toEqual({ ...state(chosen), version: 2 })
      else if (found.every((look) => look === 'missing')) {
        expect(await store.loadState()).toStrictEqual({ version: 2, workspaces: [] })
      } else {
        await expect(store.loadState()).rejects.toThrow(UNREADABLE)
        const aside = await store.quarantineState(1234567890123)
        expect(aside.map((path) => readFileSync(path, 'utf8'))).toEqual(
          before.filter((content) => content !== undefined),
        )
        expect(await store.loadState()).toStrictEqual({ version: 2, workspaces: [] })
        expect(await store.lastSetAside()).toBe(1234567890123)
        return
      }
      expect(store.restoredFrom() !== undefined).toBe(chosen !== undefined && chosen !== FILES[0])
      const after = chosen === FILES[0] ? [before[0], before[1], before[0]] : before
      expect(FILES.map((name) => (existsSync(at(name)) ? text(name) : undefined))).toEqual(after)

      expect(store.saveState(state('next'))).toBe(true)
      await store.flush()
      expect(await store.loadState()).toMatchObject({ activeWorkspaceId: 'next' })
      const kept = readdirSync(folder).filter((name) => name.includes('.broken-'))
      const passedOver = before.slice(0, found.indexOf('good')).filter((content) => content !== undefined)
      expect(kept.map((name) => text(name)).sort()).toEqual(passedOver.sort())
    },
  )

  it('takes the copy of the last start when nothing was saved since', async () => {
    const store = createStateStore(folder)
    for (const id of ['old', 'new']) {
      store.saveState(state(id))
      await store.flush()
    }
    const lastWeek = Date.now() / 1000 - 7 * 24 * 60 * 60
    utimesSync(at('state.json.bak'), lastWeek, lastWeek)
    await store.loadState()
    writeFileSync(at('state.json'), '')
    expect(await createStateStore(folder).loadState()).toMatchObject({ activeWorkspaceId: 'new' })

    store.saveState(state('newest'))
    await store.flush()
    store.saveState(state('last'))
    await store.flush()
    writeFileSync(at('state.json'), '')
    expect(await createStateStore(folder).loadState()).toMatchObject({ activeWorkspaceId: 'newest' })
  })

  it('never writes into the copy of the last start, which may be all that is left', async () => {
    writeFileSync(at('state.json.start'), LOOKS.good('old'))
    linkSync(at('state.json.start'), at('same-file'))
    writeFileSync(at('state.json'), LOOKS.good('new'))
    await createStateStore(folder).loadState()
    expect([text('state.json.start'), text('same-file')]).toEqual([LOOKS.good('new'), LOOKS.good('old')])
  })

  it('writes a burst once, after the last change', async () => {
    vi.useFakeTimers()
    const store = createStateStore(folder)
    const results: (string | null)[] = []
    store.onStateSaveResult((problem) => results.push(problem))
    for (const id of ['a', 'b', 'c']) {
      store.saveState(state(id))
      await vi.advanceTimersByTimeAsync(100)
    }
    await vi.advanceTimersByTimeAsync(199)
    expect(existsSync(at('state.json'))).toBe(false)
    await vi.advanceTimersByTimeAsync(1)
    vi.useRealTimers()
    await store.flush()
    expect(JSON.parse(text())).toEqual({ ...state('c'), version: 2 })
    expect(existsSync(at('state.json.bak'))).toBe(false)
    expect(results).toEqual([null])
  })

  it('refuses a state without its outline', () => {
    const store = createStateStore(folder)
    const report = vi.fn()
    store.onStateSaveResult(report)
    const pane = { id: 'w', root: '', panes: [{ id: 7 }] }
    for (const wrong of [null, [], {}, { workspaces: {} }, { workspaces: [pane] }]) {
      expect(store.saveState(wrong)).toBe(false)
      expect(report).toHaveBeenLastCalledWith('Не удалось сохранить проекты: получено некорректное состояние.')
    }
    expect(readdirSync(folder)).toEqual([])
  })

  it('keeps a state that could not be written for the retry, unless a newer one came', async () => {
    const store = createStateStore(folder)
    const report = vi.fn()
    store.onStateSaveResult(report)
    mkdirSync(at('state.json')) // nothing can be renamed over a folder
    store.saveState(state('a'))
    await expect(store.flush()).rejects.toThrow()
    expect(report).toHaveBeenLastCalledWith(expect.stringMatching(/^Изменения проектов не сохранены\./))
    await expect(store.flush()).rejects.toThrow()
    removeFolder(at('state.json'))
    await store.flush()
    expect(JSON.parse(text())).toMatchObject({ activeWorkspaceId: 'a' })
    expect(report).toHaveBeenLastCalledWith(null)
  })
})
