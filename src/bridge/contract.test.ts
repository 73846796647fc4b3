import { expect, expectTypeOf, test, vi } from 'vitest'
import { paneId, textOrEmpty } from '#shared/base'
import { list, record } from './arguments.ts'
import { type Member, request } from './members.ts'
import type { CommandHandlers, InPage } from './page-commands.ts'
import { skipsAuxiliary, withForms } from './serving.ts'
import { bridgeTable } from './table/index.ts'
import type { Broadcast, Handlers, HandlersOf, Yelto } from './types.ts'

type Page = { id: number }
const page: Page = { id: 1 }

/** What a handler gets when a page calls the member so. */
function received(key: keyof Yelto, ...given: unknown[]): unknown[] {
  const row: Member = bridgeTable[key]
  if (!('args' in row)) throw new Error(`${key} takes no arguments`)
  const handler = vi.fn()
  withForms(row.channel, handler)(row.args.pack(given), page)
  return handler.mock.calls[0]!
}

test.each<[keyof Yelto, unknown[], unknown[]]>([
  ['paneSubmit', ['t1', 'да', true, true, 'more'], ['t1', 'да', true, true]],
  ['paneSubmit', [], ['', '', false, false]],
  ['ptyInput', ['t1', 'a'], [{ paneId: 't1', data: 'a', binary: false }]],
  ['ptyResize', ['t1', 10_000, 5000], [{ paneId: 't1', cols: 2000, rows: 1000 }]],
  ['scrollbackDelete', ['../state'], ['']],
  [
    'ptySpawn',
    [{ paneId: 7, cols: 1e9, rows: 0, env: {} }],
    [
      {
        paneId: '',
        workspaceId: '',
        cwd: '',
        agent: 'shell',
        byUser: false,
        cols: 2000,
      },
    ],
  ],
  ['enginesDetect', [], [{ force: false }]],
])('%s(%j) reaches its handler as %j, and then the page', (key, given, checked) => {
  expect(received(key, ...given)).toEqual([...checked, page])
})

test('no two rows are answered on one channel, and no channel is served without a row', () => {
  const channels = Object.values<Member>(bridgeTable).flatMap((row) => ('args' in row ? [row.channel] : []))
  expect(channels.filter((channel, at) => channels.indexOf(channel) !== at)).toEqual([])
  expect(() => withForms('pty:inputt', () => {})).toThrow('pty:inputt')
})

test('auxiliary windows are spared the events that their rows say', () => {
  expect([skipsAuxiliary('state:changed'), skipsAuxiliary('settings:changed')]).toEqual([true, false])
})

// The tests below are run by the type check: it fails when a marked line compiles.

test('a handler that disagrees with its row does not compile', () => {
  const submit = (id: string, text: string) => id === text
  const asList = request('pane:submit', list({ paneId }, { text: textOrEmpty })).answers<boolean>()
  const asRecord = request('pane:submit', record({ paneId }, { text: textOrEmpty })).answers<boolean>()
  expectTypeOf<HandlersOf<typeof asList, Page>>({ 'pane:submit': (id, text) => submit(id, text) })
  // @ts-expect-error the row sends one object, the handler reads a list
  expectTypeOf<HandlersOf<typeof asRecord, Page>>({ 'pane:submit': (id, text) => submit(id, text) })
  // @ts-expect-error the row sends a list, the handler reads one object
  expectTypeOf<Handlers<Page>>({ 'pane:submit': ({ paneId, text }) => submit(paneId, text) })
  // @ts-expect-error another answer
  expectTypeOf<Handlers<Page>>({ 'pane:submit': () => 'sent' })
  // @ts-expect-error no such channel
  expectTypeOf<Handlers<Page>>({ 'pane:submitt': () => true })
})

test('an event with a wrong channel or payload does not compile', () => {
  const broadcast: Broadcast<Page> = () => {}
  broadcast('pty:exit', { paneId: 't1', exitCode: 0 })
  // @ts-expect-error no such channel
  broadcast('pty:exitt', { paneId: 't1', exitCode: 0 })
  // @ts-expect-error another payload
  broadcast('pty:exit', { pane: 't1' })
  // @ts-expect-error the channel of a request
  broadcast('pty:has', true)
})

test('a page passes and gets the types of the row', () => {
  type Members = Required<Yelto>
  expectTypeOf<Members['ptyInput']>().toEqualTypeOf<(paneId: string, data: string, binary?: boolean) => void>()
  expectTypeOf<Members['ptyResize']>().toEqualTypeOf<(paneId: string, cols: number, rows: number) => void>()
  expectTypeOf<Members['ptyHas']>().toEqualTypeOf<(paneId: string) => Promise<boolean>>()
  expectTypeOf<Members['onPaneSleep']>().toEqualTypeOf<(callback: (paneId: string) => void) => () => void>()
  expectTypeOf<Members['onSoundsChanged']>().toEqualTypeOf<(callback: () => void) => () => void>()
})

test('a command that disagrees with what the page takes or answers does not compile', () => {
  const ask = async (inPage: InPage) => {
    const { workspaces } = await inPage('list', {})
    // @ts-expect-error no such field of a pane
    workspaces[0]?.panes[0]?.name
    // @ts-expect-error the page reads `title`
    await inPage('renamePane', { paneId: 't1', name: 'Тесты' })
    // @ts-expect-error no such command
    await inPage('renamePain', { paneId: 't1', title: 'Тесты' })
  }
  expectTypeOf(ask).returns.resolves.toBeVoid()
  // @ts-expect-error the main process sends `title`
  expectTypeOf<CommandHandlers['renamePane']>(({ paneId, name }) => ({
    ok: true,
    paneId,
    title: name,
    applied: true,
    locked: false,
  }))
  // @ts-expect-error the main process reads `paneId`
  expectTypeOf<CommandHandlers['createPane']>(() => ({ id: 't1' }))
})
