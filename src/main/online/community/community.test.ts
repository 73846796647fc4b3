import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RtFrame, RtStatus } from '#shared/online/community'
import { type CommunityTestService, startCommunityService } from '../../../../tests/community/service.ts'
import { cleanSuggestion, createCleaner } from './cleaning.ts'
import { createLiveScreens } from './live-screens.ts'
import { type CommunityService, type CommunityServiceDeps, createCommunityService } from './service.ts'

const LOBBY = '00000000-0000-4000-8000-000000000001'

const DROPS = 15
const KEY = `sk-ant-api03-${'aB3'.repeat(12)}`

let server: CommunityTestService
let started: CommunityService[]

beforeEach(async () => {
  server = await startCommunityService()
  started = []
})
afterEach(async () => {
  vi.useRealTimers()
  for (const service of started) service.stop()
  await server.close()
})

function join(user: number, deps: Partial<CommunityServiceDeps> = {}) {
  const heard = {
    statuses: [] as RtStatus[],
    frames: [] as RtFrame[],
    notices: [] as unknown[],
    stopped: [] as string[],
  }
  const service = createCommunityService({
    pass: async () => server.passOf(user),
    localWords: () => ({ paths: ['/home/ann/secret-project', '/home/ann'], user: 'art' }),
    rows: () => undefined,
    takesPastes: () => true,
    type: () => true,
    enabled: () => true,
    notify: (notice) => heard.notices.push(notice),
    onStatus: (status) => heard.statuses.push(status),
    onFrame: (frame) => heard.frames.push(frame),
    onLiveStopped: (item) => heard.stopped.push(item),
    ...deps,
  })
  started.push(service)
  service.client.start()
  const texts = () => heard.frames.flatMap(({ t, msg }) => (t === 'msg' ? [(msg as { text: string }).text] : []))
  return { ...service, heard, texts }
}

const online = (member: { client: CommunityService['client'] }) =>
  vi.waitFor(() => expect(member.client.status.state).toBe('online'), 10_000)

const send = (text: string, id: string = crypto.randomUUID()) => ({ t: 'send', chat: LOBBY, id, text })

test('what is written while the service is away arrives once, in order', async () => {
  const anna = join(1)
  const boris = join(2)
  await Promise.all([online(anna), online(boris)])
  expect(await anna.request(send('ноль'))).toMatchObject({ ok: true })
  await server.close()
  // The state "offline" lasts only for a second.
  await vi.waitFor(() =>
    expect(anna.heard.statuses).toContainEqual(expect.objectContaining({ state: 'offline', retryInMs: 1000 })),
  )
  const answers = [anna.request(send('раз')), anna.request(send('два'))]
  expect(await anna.request({ t: 'history', chat: LOBBY })).toMatchObject({ ok: false, code: 'offline' })
  await server.reopen()
  expect(await Promise.all(answers)).toMatchObject([{ ok: true }, { ok: true }])
  await online(boris)
  const { messages } = server.chats.get(LOBBY)!
  expect(messages.map(({ text }) => text)).toEqual(['ноль', 'раз', 'два'])
  // What comes while he asks for what he missed reaches him by both ways.
  await vi.waitFor(() => expect(new Set(boris.texts())).toEqual(new Set(['ноль', 'раз', 'два'])))
})

test('however often the connection drops, every message arrives once and in order', async () => {
  const anna = join(1)
  const boris = join(2)
  const members = [anna, boris]
  await Promise.all(members.map(online))
  const written: Promise<unknown>[] = []
  for (let round = 0; round < DROPS; round++) {
    for (const member of members) written.push(member.request(send(`${members.indexOf(member)}-${round}`)))
    // Somewhere between the first byte of a message and the last answer.
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 8))
    server.drop()
    // Without the pause before the next attempt.
    for (const member of members) member.client.restart()
    await Promise.all(members.map(online))
  }
  await Promise.all(written)
  const { messages } = server.chats.get(LOBBY)!
  for (const [i, member] of members.entries()) {
    const sent = Array.from({ length: DROPS }, (_, round) => `${i}-${round}`)
    expect(messages.filter(({ author }) => author === i + 1).map(({ text }) => text)).toEqual(sent)
    await vi.waitFor(() => expect(new Set(member.texts()).size).toBe(messages.length))
  }
})

test('what was missed still comes when the connection ends behind a newer message', async () => {
  const newer = { chat: LOBBY, id: 'm2', seq: 2, author: 1, text: 'новое', at: 1 }
  const heard: string[] = []
  let isBack = false
  const boris = join(2, {
    onStatus: ({ state }) => void (isBack && state === 'online' && server.push([2], { t: 'msg', msg: newer })),
    onFrame({ t, msg }) {
      if (t === 'msg' && heard.push((msg as { text: string }).text) === 1) boris.client.restart()
    },
  })
  const anna = join(1)
  await Promise.all([online(anna), online(boris)])
  boris.client.stop()
  await anna.request(send('пропущенное'))
  isBack = true
  boris.client.start()
  await vi.waitFor(() => expect(heard).toContain('пропущенное'))
  expect(heard[0]).toBe('новое')
})

test('a user who is kept out is told so, and nothing is tried again', async () => {
  const anna = join(1)
  await online(anna)
  server.drop(4003)
  await vi.waitFor(() =>
    expect(anna.client.status).toEqual({ state: 'offline', reason: 'Доступ к сообществу ограничен' }),
  )
  expect(await anna.request(send('раз'))).toMatchObject({ ok: false, message: 'Доступ к сообществу ограничен' })
  // Another account is not kept out.
  anna.changeUser()
  await online(anna)
})

test('nothing of one account goes out under the next', async () => {
  let user = 1
  const service = join(1, { pass: async () => server.passOf(user), rows: () => ['экран'] })
  await online(service)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  service.live.set({ room: LOBBY, item: 'i1', paneId: 'p1', on: true })
  await server.close()
  await vi.waitFor(() => expect(service.client.status.state).toBe('offline'))
  const written = service.request(send('от анны'))
  user = 2
  service.changeUser()
  expect(await written).toMatchObject({ ok: false, message: 'Аккаунт изменился, сообщение не отправлено' })
  await server.reopen()
  await online(service)
  vi.advanceTimersByTime(3000)
  expect(await service.request(send('от бориса'))).toMatchObject({ ok: true })
  expect(server.log.join('\n')).not.toContain('от анны')
  expect(server.log.join('\n')).not.toContain('room.frame')
})

test('whatever the service says, the connection stays and works', async () => {
  const anna = join(1)
  await online(anna)
  const noText = { toString: 1, valueOf: 1 }
  const values = [
    null,
    5,
    -1,
    'x',
    '__proto__',
    [],
    [[]],
    {},
    noText,
    { id: noText, seq: 1e300 },
    { id: '__proto__', seq: 1 },
  ]
  const types = [
    'ok',
    'err',
    'welcome',
    'msg',
    'chat',
    'chat.gone',
    'read',
    'profile',
    'match',
    'room.item.gone',
    '__proto__',
  ]
  const fields = [
    'rid',
    'me',
    'chats',
    'chat',
    'msg',
    'profile',
    'match',
    'user',
    'seq',
    'caps',
    'item',
    'code',
    'message',
  ]
  for (const t of types) {
    for (const value of values) server.push([1], { t, ...Object.fromEntries(fields.map((field) => [field, value])) })
  }
  expect(await anna.request({ t: 'history', chat: LOBBY })).toEqual({ ok: true, data: [] })
  expect(anna.heard.statuses.map(({ state }) => state)).toEqual(['connecting', 'online'])
})

test('pages may send only what belongs to them', async () => {
  const { request } = join(1)
  for (const frame of [{ t: 'auth' }, { t: 'room.frame' }, { t: 'constructor' }, null, 'send']) {
    await expect(request(frame)).rejects.toThrow('Недопустимый запрос')
  }
})

test('secrets, local paths and addresses leave in no field', async () => {
  const anna = join(1)
  await online(anna)
  const dirty = `art start ${KEY} DB_PASSWORD: Zima2024! /home/ann/secret-project/a.ts 192.168.1.7 /home/bob/x`
  await anna.request({
    ...send(dirty),
    card: { kind: 'pane', pane: { agent: 'claude', title: dirty, status: 'idle' } },
  })
  const agents = [{ kind: 'claude', status: 'idle', title: KEY }]
  await anna.request({
    ...send(''),
    card: { kind: 'work', work: { project: dirty, agents, note: dirty, secret: 'x' } },
  })
  const item = { id: 'i', kind: 'note', note: dirty, pane: { title: dirty }, geom: {} }
  await anna.request({ t: 'room.put', room: LOBBY, item })
  const sent = server.log.slice(1).join('\n')
  expect(sent).toContain('… start')
  for (const secret of [KEY, 'Zima2024', 'secret-project', '/home/ann', '192.168.1.7', 'bob', '"secret"']) {
    expect(sent).not.toContain(secret)
  }
})

test.each([
  ['Анна', '… не видит кнопку'],
  ['Пользователь', 'Пользователь не видит кнопку'],
  ['root', 'root не видит кнопку'],
  ['dev', 'dev не видит кнопку'],
])('with the account "%s" a message leaves as "%s"', (user, sent) => {
  const { clean } = createCleaner(() => ({ paths: [], user }))
  expect(clean(`${user} не видит кнопку`)).toBe(sent)
})

test.each([
  String.raw`C:\Users\Анна Котова`,
  String.raw`{"cwd":"C:\\Users\\Анна Котова"}`,
  'file:///C:/Users/Анна Котова',
  String.raw`c:\Users\Анна Котова`,
  'c:/Users/Анна Котова',
  '/mnt/c/Users/Анна Котова',
])('of "%s" a message tells no name', (text) => {
  const { clean } = createCleaner(() => ({ paths: [String.raw`C:\Users\Анна Котова`], user: 'anna' }))
  expect(clean(text)).not.toMatch(/Анна|Котова/)
})

test('a suggestion is plain text', () => {
  expect(cleanSuggestion('\x1b[31mls\r\n\tcat\x1b]0;title\x07\u202e ')).toBe('ls\n  cat')
  expect(cleanSuggestion('a'.repeat(5000))).toHaveLength(4000)
  expect(cleanSuggestion(null)).toBe('')
})

test.each([
  [true, '\x1b[200~ls\ntouch x\x1b[201~'],
  [false, 'ls touch x'],
])('where pastes are %s, an accepted suggestion is typed as %j', (takesPastes, typed) => {
  const type = vi.fn(() => true)
  const { paste } = join(1, { takesPastes: () => takesPastes, type })
  expect(paste('p1', 'ls\r\ntouch x')).toBe(true)
  expect(type).toHaveBeenCalledWith('p1', typed)
  expect(paste('p1', '\x1b[31m')).toBe(false)
})

test('a live screen is sent when it changes, until the service refuses it', async () => {
  let rows = ['один', 'x'.repeat(300)]
  const anna = join(1, { rows: () => rows })
  await online(anna)
  const item = { id: 'i1', kind: 'pane', live: true, geom: {} }
  await anna.request({ t: 'room.put', room: LOBBY, item })
  expect(anna.live.set({ room: LOBBY, item: 'i1', paneId: 'p1', on: true })).toBe(true)
  const sent = () => server.frames.flatMap(({ frame }) => (frame.t === 'room.frame' ? [frame.frame] : []))
  await vi.waitFor(() => expect(sent()).toMatchObject([{ item: 'i1', seq: 1, cols: 240, rows: 2 }]))
  rows = ['два']
  await vi.waitFor(() => expect(sent()[1]).toMatchObject({ seq: 2, data: 'два' }))
  await anna.request({ t: 'room.put', room: LOBBY, item: { ...item, live: false } })
  rows = ['три']
  await vi.waitFor(() => expect(anna.heard.stopped).toEqual(['i1']))
})

test('a service that does not answer gets one frame, and none once the screen is hidden', async () => {
  vi.useFakeTimers()
  const answers: ((error: Error) => void)[] = []
  const request = vi.fn((_: RtFrame) => new Promise((_, refuse) => answers.push(refuse)))
  let second = 0
  const live = createLiveScreens({
    client: { request, status: { state: 'online' } },
    cleaner: { cleanScreen: (rows) => rows.join('\n') },
    rows: () => [`${second++}`],
    onStopped() {},
  })
  const screen = { room: LOBBY, item: 'i1', paneId: 'p1' }
  live.set({ ...screen, on: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(request).toHaveBeenCalledTimes(1)
  answers[0]!(new Error('Сервер не ответил'))
  await vi.advanceTimersByTimeAsync(700)
  expect(request).toHaveBeenCalledTimes(2)
  live.set({ ...screen, on: false })
  answers[1]!(new Error('Сервер не ответил'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(request).toHaveBeenCalledTimes(2)
})

test('the screen of a pane that is closed or put away goes to nobody any more', async () => {
  vi.useFakeTimers()
  const request = vi.fn(async (_: RtFrame) => {})
  const onStopped = vi.fn()
  const live = createLiveScreens({
    client: { request, status: { state: 'online' } },
    cleaner: { cleanScreen: (rows) => rows.join('\n') },
    rows: () => ['экран'],
    onStopped,
  })
  live.set({ room: LOBBY, item: 'i1', paneId: 'p1', on: true })
  live.set({ room: LOBBY, item: 'i2', paneId: 'p2', on: true })
  live.keepOnly(['p2'])
  await vi.advanceTimersByTimeAsync(3000)
  expect(request.mock.calls).toEqual([[expect.objectContaining({ frame: expect.objectContaining({ item: 'i2' }) })]])
  expect(onStopped.mock.calls).toEqual([['i1']])
})

test.each([
  { t: 'room.item.gone', room: LOBBY, item: 'i1' },
  { t: 'chat.gone', chat: LOBBY },
])('no screen is sent any more after %j', async (frame) => {
  const rows = vi.fn(() => ['экран'])
  const anna = join(1, { rows })
  await online(anna)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  anna.live.set({ room: LOBBY, item: 'i1', paneId: 'p1', on: true })
  server.push([1], frame)
  // The answer to this request comes after the frame.
  await anna.request({ t: 'history', chat: LOBBY })
  vi.advanceTimersByTime(3000)
  expect(rows).not.toHaveBeenCalled()
})

test('the user is told of what is meant for him', async () => {
  const boris = join(2)
  const anna = join(1)
  await Promise.all([online(boris), online(anna)])
  const { data } = (await anna.request({ t: 'dm.open', user: 2 })) as { data: { id: string } }
  expect(anna.welcome()?.chats).toContainEqual(expect.objectContaining({ id: data.id }))
  await boris.request({ t: 'profile.set', about: 'привет' })
  await anna.request(send('@borislav, привет'))
  await anna.request({ ...send('@boris, глянь'), chat: LOBBY })
  await anna.request({ ...send('лично'), chat: data.id })
  await vi.waitFor(() => expect(boris.heard.notices).toHaveLength(2))
  expect(boris.welcome()).toMatchObject({ me: { nick: 'boris' }, caps: ['games.v2'] })
  expect(boris.heard.notices).toEqual([
    { title: '@anna в «Йелткодеры»', body: '@boris, глянь', chat: LOBBY },
    { title: '@anna', body: 'лично', chat: data.id },
  ])
})

test('of what came in a night the newest message is told, and none that was read elsewhere', async () => {
  const boris = join(2)
  await online(boris)
  const chat = { id: 'dm', kind: 'dm', title: '', seq: 5, readSeq: 2, peer: 1 }
  server.push([2], { t: 'chat', chat })
  for (const seq of [1, 2, 3, 4, 5, 6]) {
    server.push([2], { t: 'msg', msg: { chat: 'dm', id: `m${seq}`, seq, author: 1, text: `${seq}`, at: 1 } })
  }
  await vi.waitFor(() => expect(boris.heard.notices).toMatchObject([{ body: '5' }, { body: '6' }]))
})

test('an upload with an old pass takes a new one', async () => {
  const passes = [{ ...server.passOf(1), token: 'old' }, server.passOf(1)]
  const anna = join(1, { pass: async () => passes.shift() ?? server.passOf(1) })
  const file = { name: '😀'.repeat(70), mime: 'text/plain', data: new TextEncoder().encode('раз') }
  expect(await anna.upload(file)).toMatchObject({ id: expect.any(String), size: 6 })
  await online(anna)
  const { id } = await anna.upload({ ...file, mime: 'image/png' })
  expect(String(await anna.picture(id))).toBe('раз')
  expect(await anna.picture((await anna.upload(file)).id)).toBeNull()
  await expect(anna.upload({ ...file, data: new Uint8Array(10 * 1024 * 1024 + 1) })).rejects.toThrow('больше 10 МБ')
})

test('a search for an opponent ends with its page, and with the application', async () => {
  const anna = join(1)
  await online(anna)
  const pageLeaves = new Map<string, (details: { sameDocument: boolean }) => void>()
  const page = { isDestroyed: () => false, on: (event: string, leave: () => void) => pageLeaves.set(event, leave) }
  const search = async (game: string) => {
    const { data } = (await anna.request({ t: 'match.quick', game })) as { data: { id: string } }
    anna.searches.follow(page as never, data)
    return data.id
  }
  const statusOf = (id: string) => {
    const matches = server.matches.list(1, false) as { id: string; status: string }[]
    return matches.find((match) => match.id === id)?.status
  }
  const first = await search('chess')
  pageLeaves.get('navigated')!({ sameDocument: true })
  pageLeaves.get('destroyed')!({ sameDocument: false })
  await vi.waitFor(() => expect(statusOf(first)).toBe('aborted'))

  const played = await search('chess')
  server.act(2, { t: 'match.quick', game: 'chess' })
  const begun = expect.objectContaining({ match: expect.objectContaining({ id: played, status: 'playing' }) })
  await vi.waitFor(() => expect(anna.heard.frames).toContainEqual(begun))
  pageLeaves.get('destroyed')!({ sameDocument: false })
  const last = await search('durak')
  anna.stop()
  await vi.waitFor(() => expect(statusOf(last)).toBe('aborted'))
  expect(statusOf(played)).toBe('playing')
})

test('an agent plays the match of its human', async () => {
  const anna = join(1)
  const boris = join(2)
  await Promise.all([online(anna), online(boris)])
  expect(anna.gameTools.enabled()).toBe(false)
  const { data } = (await anna.request({ t: 'match.quick', game: 'chess' })) as { data: { id: string } }
  await boris.request({ t: 'match.quick', game: 'chess' })
  await vi.waitFor(() => expect(anna.gameTools.enabled()).toBe(true))
  const call = (name: string, args = {}) =>
    anna.gameTools.call(name, args, { paneId: 'p', workspaceId: '' }, new AbortController().signal)
  expect(await call('game_list')).toBe(`${data.id} · Шахматы · ходов 0 · ваш ход`)
  expect(await call('game_state', { matchId: data.id })).toMatch(/FEN:[\s\S]+Допустимые ходы: .*e2e4/)
  const say = 'смотри /home/ann/secret-project'
  expect(await call('game_move', { matchId: data.id, move: 'e2e4', say })).toBe(
    `Ход принят. ${data.id} · Шахматы · ходов 1 · ход соперника`,
  )
  const heard = () => boris.heard.frames.flatMap((frame) => frame.say ?? [])
  await vi.waitFor(() => expect(heard()).toEqual([{ text: 'смотри …' }]))
  await expect(call('game_move', { matchId: data.id, move: 'e2e4' })).rejects.toThrow('Сейчас не ваш ход')
  await expect(call('game_state', { matchId: 'x' })).rejects.toThrow('matchId — id партии из game_list')
})
