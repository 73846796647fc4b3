import { appendFileSync, mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { SESSION_STORES } from '#main/programs/sessions'
import { isHandshake } from '#shared/programs/canon'
import type { SpawnOptions } from '#shared/programs/terminals'
import type { PaneKind } from '#shared/window/state'
import { createWorld, PROJECT } from '../test-world.ts'
import { appendRecords, claudeTurn, spokenTexts } from '../testing.ts'
import { sanitizeHandoffRequest } from './request.ts'

/** What a page gives a new pane. */
const OWN = 'c_00000001'

function withPanes() {
  const world = createWorld()
  const { conversations, livePanes } = world
  const { panes } = conversations
  const heard = vi.fn()
  conversations.on('paneNote', heard)
  conversations.on('paneMoved', heard)
  return {
    ...world,
    panes,
    heard,
    start(paneId: string, options: Partial<SpawnOptions>, env = {}) {
      livePanes.add(paneId)
      return panes.linkPaneSpawn({ paneId, agent: 'claude', cwd: PROJECT, conversationId: OWN, ...options }, env)
    },
    end(paneId: string) {
      livePanes.delete(paneId)
      return panes.unlinkPaneExit(paneId)
    },
    ask: async (raw: object) => conversations.handoff(await conversations.prepareHandoffRequest(raw)),
  }
}

test('a page can name no command, store, file or odd id', () => {
  const raw = {
    conversationId: '../c_00000001',
    to: 'gemini',
    withoutHistory: 'true',
    paneId: ' p1 ',
    fromPaneId: 'p1',
    cwd: 'shop',
    accountId: 'a/b',
    native: { provider: 'claude', sessionId: '../../x' },
    from: { path: '/etc/passwd' },
    customCommand: 'rm',
    providerCommands: { opencode: 'rm' },
    env: { CODEX_HOME: '/' },
    fork: true,
  }
  expect(sanitizeHandoffRequest(raw)).toEqual({
    conversationId: '',
    to: 'generic',
    withoutHistory: false,
    asBranch: false,
    paneId: 'p1',
  })
  // So the network guard names them.
  const accountId = 'codex:0a1b2c3d4e5f'
  expect(sanitizeHandoffRequest({ to: 'codex', accountId })).toMatchObject({ accountId })
})

test.each([
  [{ agent: 'custom', customCommand: '/bin/OpenCode' }, 'opencode'],
  [{ agent: 'custom', customCommand: 'oc', engineId: 'opencode' }, 'opencode'],
  [{ agent: 'custom', customCommand: 'aider' }, 'generic'],
  [{ agent: 'shell' }, undefined],
])('a pane of %j runs %s, known at once', (options, provider) => {
  const { start, panes } = withPanes()
  void start('p1', options)
  expect(panes.paneSession('p1')?.provider).toBe(provider)
})

test('a pane holds its conversation while it lives, and passes its turns on when it ends', async () => {
  const { start, end, ask, claude, conversations, heard, options } = withPanes()
  const session = { agentSessionId: claude.sessionId }
  const changed = vi.fn()
  conversations.on('changed', changed)
  await start('p1', session)
  expect(changed.mock.lastCall).toMatchObject([{ paneId: 'p1', lastLaunch: { provider: 'claude' } }])
  await start('p2', session)
  expect(heard.mock.calls).toEqual([['p2', expect.stringContaining('уже открыта')]])
  await end('p2')
  expect(await conversations.getLink(OWN)).toMatchObject({ paneId: 'p1', links: [{ path: claude.path }] })

  const { path = '' } = await ask({ to: 'codex', paneId: 'p1' })
  claude.add(...claudeTurn('в2', 'о2'))
  options.autoSync = true
  await end('p1')
  expect([(await conversations.getLink(OWN))?.paneId, spokenTexts(path).at(-1)]).toEqual([undefined, 'о2'])
})

test('a saved pane works where its Codex or OpenCode has gone with a conversation from its own list', async () => {
  const { start, panes, home } = withPanes()
  const id = '01a2d77a-dcf0-7d83-a779-80f600652da9'
  const folderOf = (agent: PaneKind, agentSessionId: string, customCommand?: string) =>
    panes.folderOf({ id: 'p1', title: '', agent, agentSessionId, customCommand, cwd: PROJECT })

  const rollout = join(home, 'work/sessions/2027/01/02', `rollout-2027-01-02T17-38-03-${id}.jsonl`)
  const record = (type: string, cwd: string) => `${JSON.stringify({ type, payload: { cwd } })}\n`
  mkdirSync(dirname(rollout), { recursive: true })
  writeFileSync(rollout, record('session_meta', '/copy-1'))
  await start('p1', { agent: 'codex', agentSessionId: id }, { CODEX_HOME: join(home, 'work') })
  expect(await folderOf('codex', id)).toBe('/copy-1')
  appendFileSync(rollout, record('turn_context', '/copy-2') + record('event_msg', '/x'))
  expect(await folderOf('codex', id)).toBe('/copy-2')

  const [first, second] = ['ses_d2885d9e0ffedbB2kXrBQRGXD3', 'ses_d2885bc08ffe6mwUWp8GV97Y8j']
  // Nobody passes it on to the pane: it stands in the user's start files, or the profile has it.
  vi.stubEnv('XDG_DATA_HOME', home)
  await start('p1', { agent: 'custom', customCommand: 'opencode' })
  expect(await folderOf('custom', first, 'opencode')).toBeUndefined()
  mkdirSync(join(home, 'opencode'), { recursive: true })
  const store = new Database(join(home, 'opencode/opencode.db'))
  for (const [table, session] of [
    ['session', first],
    ['session_v2', second],
  ]) {
    store.exec(
      `CREATE TABLE ${table} (id TEXT, directory TEXT); INSERT INTO ${table} VALUES ('${session}', '/${table}')`,
    )
  }
  store.close()
  expect([await folderOf('custom', first, 'opencode'), await folderOf('custom', second, 'opencode')]).toEqual([
    '/session',
    '/session_v2',
  ])
  // Its process goes along.
  expect(await folderOf('claude', id)).toBeUndefined()
})

test('a conversation is listed with the account on which it ran last', async () => {
  const { start, claude, conversations } = withPanes()
  for (const accountId of ['claude:work', undefined]) {
    await start('p1', { agentSessionId: claude.sessionId, accountId })
    const { sessions } = await conversations.lists.listAllSessions(PROJECT)
    expect(sessions.map((session) => session.accountId)).toEqual([accountId])
  }
})

test('a conversation whose link is forgotten keeps the name that the user gave it', async () => {
  const { start, claude, conversations } = withPanes()
  await start('p1', { agentSessionId: claude.sessionId })
  await conversations.setLabel(OWN, { title: 'Вход', pinned: true })
  await conversations.forgetConversation(OWN)
  const { sessions } = await conversations.lists.listAllSessions(PROJECT)
  expect(sessions).toMatchObject([{ conversationId: claude.conversationId, title: 'Вход', pinned: true }])
})

test('a pane that begins another session hands on that one, and finds its way back', async () => {
  const { start, ask, claude, newClaude, panes, heard, conversations } = withPanes()
  await start('p1', { agentSessionId: claude.sessionId })
  const cleared = newClaude('другое', 'да')
  await panes.noteSession('p1', cleared.sessionId)
  expect(spokenTexts((await ask({ to: 'codex', paneId: 'p1' })).path!).slice(1)).toEqual(['другое', 'да'])
  expect(await conversations.getLink(OWN)).toMatchObject({
    paneId: undefined,
    links: [{ sessionId: claude.sessionId }],
  })
  await panes.noteSession('p1', claude.sessionId)
  expect(heard.mock.calls).toEqual([
    ['p1', cleared.conversationId],
    ['p1', OWN],
  ])
})

test('a new pane that goes on in an old session takes up the conversation that has it', async () => {
  const { start, end, ask, claude, panes, heard, conversations } = withPanes()
  await start('p1', { agentSessionId: claude.sessionId })
  const { sessionId = '' } = await ask({ to: 'codex', paneId: 'p1' })
  await end('p1')
  await start('p2', { agent: 'codex', conversationId: 'c_00000002' })
  await panes.noteSession('p2', sessionId)
  expect(heard.mock.calls).toEqual([['p2', OWN]])
  expect(await conversations.getLink('c_00000002')).toBeNull()
})

test.each([
  ['hands on what was said there', claudeTurn('в2', 'о2'), false, 'в1 о1 в2 о2'],
  ['hands that on also while it sleeps', claudeTurn('в2', 'о2'), true, 'в1 о1 в2 о2'],
  ['and said nothing there hands on the head', [], false, 'в1 о1'],
])('a pane that is back in an earlier session %s', async (_case, turn, sleeps, expected) => {
  const { start, end, ask, claude, conversations } = withPanes()
  await start('p1', { agentSessionId: claude.sessionId })
  const request = { to: 'codex', paneId: 'p1', conversationId: OWN }
  await ask(request)
  claude.add(...turn)
  if (sleeps) await end('p1')
  const plan = await conversations.planHandoff(await conversations.prepareHandoffRequest(request))
  expect(plan.from.provider).toBe(turn.length > 0 ? 'claude' : 'codex')
  const { path = '' } = await ask(request)
  expect(spokenTexts(path).filter((text) => !isHandshake(text))).toEqual(expected.split(' '))
})

const CODEX_ID = '01a2b3b3-52cb-7f31-a306-5a84c06ade0e'

/** A session of Codex in which the user can go back: each part of its history is a file. */
function codexSession(store: string) {
  const folder = join(store, 'sessions/2026/03/05')
  mkdirSync(folder, { recursive: true })
  return (part: number, from: number, base: object, ...texts: string[]) =>
    appendRecords(
      join(folder, `rollout-${part}-${CODEX_ID}.jsonl`),
      { ordinal: from, type: 'session_meta', payload: { id: CODEX_ID, cwd: PROJECT, ...base } },
      ...texts.map((text, at) => ({
        ordinal: from + 1 + at,
        type: 'response_item',
        payload: { type: 'message', role: 'user', content: [{ type: 'input_text', text }] },
      })),
    )
}
const BACK = { history_base: { thread_id: CODEX_ID, end_ordinal_exclusive: 2 } }

test('a session that goes on in the store of another account is read whole from its own', async () => {
  const { home, start, conversations } = withPanes()
  const write = codexSession(join(home, 'codex'))
  write(1, 0, {}, 'раз', 'отменено')
  await start('p1', { agent: 'codex', agentSessionId: CODEX_ID })
  write(2, 2, BACK, 'иначе')

  const second = join(home, 'second')
  const { path = '' } = await conversations.handoff({
    ...(await conversations.prepareHandoffRequest({ to: 'codex', paneId: 'p1' })),
    env: { CODEX_HOME: second },
    fork: true,
    purpose: 'continue',
    crossAccount: true,
  })
  expect([path.startsWith(second), spokenTexts(path).slice(1)]).toEqual([true, ['раз', 'иначе']])
})

test('a session that was listed from the store of another account is read there', async () => {
  const { home, ask, conversations } = withPanes()
  const write = codexSession(join(home, 'second'))
  write(1, 0, {}, 'раз', 'отменено')
  write(2, 2, BACK, 'иначе')
  const { lists } = conversations
  const { sessions } = await lists.listAllSessions(PROJECT, false, { env: { CODEX_HOME: join(home, 'second') } })
  const { conversationId } = sessions.find(({ id }) => id === CODEX_ID)!
  const { path = '' } = await ask({ conversationId, to: 'claude', native: { provider: 'codex', sessionId: CODEX_ID } })
  expect(spokenTexts(path).slice(1)).toEqual(['раз', 'иначе'])
})

test('a pane goes with its session into a branch, so that the second try succeeds', async () => {
  const { start, ask, claude, conversations, heard } = withPanes()
  const kept = claude.add(...claudeTurn('в2', 'о2'))
  claude.add(...claudeTurn('отменённое', 'да'))
  await start('p1', { agentSessionId: claude.sessionId })
  await conversations.transferCopy({ conversationId: OWN, to: 'codex' })
  claude.addAfter(kept, claudeTurn('в3', 'о3'))
  const { forkedTo } = await ask({ to: 'codex', paneId: 'p1' })
  expect(heard.mock.calls).toEqual([['p1', forkedTo]])
  expect(
    spokenTexts((await ask({ to: 'codex', paneId: 'p1' })).path!)
      .slice(1)
      .join(' '),
  ).toBe('в1 о1 в2 о2 в3 о3')
})

test('a pane without a session id adopts the newest fresh session that is nobody else’s', async () => {
  const { start, claude, newClaude, conversations } = withPanes()
  const [old, taken] = [newClaude('давнее', 'да'), newClaude('чужое', 'да')]
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 })
  utimesSync(old.path, 939, 939)
  utimesSync(claude.path, 941, 941)
  await start('p0', { agentSessionId: taken.sessionId, conversationId: undefined })
  await start('p1', {})
  await start('p2', { conversationId: 'c_00000002' })
  const sourceOf = async (paneId: string) => (await conversations.prepareHandoffRequest({ to: 'codex', paneId })).from
  expect([(await sourceOf('p1'))?.sessionId, await sourceOf('p2')]).toEqual([claude.sessionId, undefined])
})

test('a listed conversation is found by its hint or by listing, never in the target pane', async () => {
  const { start, claude, newClaude, conversations, conversationId } = withPanes()
  const other = newClaude('другое', 'да')
  await start('p1', { customCommand: 'aider' }, { CODEX_HOME: ' /codex ', PATH: '/bin' })
  const prepare = (more: object) =>
    conversations.prepareHandoffRequest({ conversationId, to: 'codex', paneId: 'p1', ...more })
  const from = { sessionId: claude.sessionId, path: claude.path }
  const hinted = await prepare({ native: claude.from, cwd: '/elsewhere' })
  expect(hinted).toMatchObject({ from, cwd: PROJECT, customCommand: 'aider' })
  expect(hinted.env).toEqual({ CODEX_HOME: '/codex' })
  expect(await prepare({ native: other.from, paneId: undefined })).toMatchObject({ from, cwd: PROJECT })
})

test('it is remembered where the session of a pane was kept, and nothing of one that was never written', async () => {
  const { start, conversations, claude } = withPanes()
  const sessionId = 'fedcba98-7654-4321-8765-0123456789ab'
  await start('p1', { agentSessionId: sessionId })
  const file = claude.path.replace(claude.sessionId, sessionId)
  await conversations.panes.noteFile('p1', file)
  expect(await conversations.fileOf({ provider: 'claude', sessionId })).toBeUndefined()
  writeFileSync(file, '{}\n')
  await conversations.panes.noteFile('p1', file)
  await conversations.panes.noteFile('p1', claude.path)
  rmSync(file)
  expect(await conversations.fileOf({ provider: 'claude', sessionId })).toBe(file)
})

test.each(['before the pane hears of it', 'while it is looked for'])(
  'a session in a folder that nobody names is found where its program keeps it, which is told %s',
  async (when) => {
    const { start, conversations, claude } = withPanes()
    await start('p1', { agentSessionId: claude.sessionId })
    const sessionId = 'fedcba98-7654-4321-8765-0123456789ab'
    const file = join(claude.path, '../../..', `${sessionId}.jsonl`)
    writeFileSync(file, '{}\n')
    const tell = () => conversations.panes.noteFile('p1', file)
    if (when.startsWith('before')) await tell()
    else vi.spyOn(SESSION_STORES.claude, 'locateForPane').mockImplementationOnce(async () => void (await tell()))
    await conversations.panes.noteSession('p1', sessionId)
    expect(await conversations.fileOf({ provider: 'claude', sessionId })).toBe(file)
  },
)
