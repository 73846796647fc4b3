import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { open as openFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { messageOf, sessionOf } from '#shared/programs/canon/testing'
import { testFolder } from '../test-world.ts'
import { createLabels } from './labels.ts'
import { createLinks } from './links.ts'
import { createSidecars, safeId } from './sidecar.ts'

vi.mock('node:fs/promises', { spy: true })

const ID = 'c_00000001'
const A = { provider: 'claude', sessionId: 'A' } as const
const B = { provider: 'codex', sessionId: 'B' } as const
const C = { provider: 'opencode', sessionId: 'C' } as const
const DAY_MS = 86_400_000
const SESSION = sessionOf([messageOf('a', 'user', 'Почини'), messageOf('b', 'assistant', 'я'.repeat(1_000_000))])

function open() {
  const folder = testFolder(() => links.flushLinks())
  const sidecars = createSidecars(folder)
  const links = createLinks(folder, sidecars)
  const path = (...parts: string[]) => join(folder, ...parts)
  const read = (...parts: string[]) => JSON.parse(readFileSync(path(...parts), 'utf8'))
  return { folder, sidecars, links, path, read, reopened: () => createLinks(folder, sidecars) }
}

describe('our copy of a conversation', () => {
  test.each([
    ['c_ab/../x', 'c_ab..x'],
    ['../..', 'unknown'],
    ['', 'unknown'],
  ])('of %j lies in %j', (id, name) => {
    expect(safeId(id)).toBe(name)
  })

  test('keeps what a write does not name, and clears what a killed write left', async () => {
    const { sidecars, path, read } = open()
    mkdirSync(path(ID))
    writeFileSync(
      path(ID, 'meta.json'),
      JSON.stringify({ meta: {}, later: 1, droppedHead: 3, deliveredHash: { a: ['1'], b: ['2'] } }),
    )
    writeFileSync(path(ID, 'canon.jsonl.1.1.tmp'), '')
    utimesSync(path(ID, 'canon.jsonl.1.1.tmp'), 1, 1)
    await Promise.all([
      sidecars.writeSidecar(ID, sessionOf([]), { delivered: { a: ['3'] } }),
      sidecars.writeSidecar(ID, SESSION, { delivered: { c: [] } }),
    ])
    expect(read(ID, 'meta.json')).toMatchObject({ later: 1, count: 2, deliveredHash: { a: ['3'], b: ['2'], c: [] } })
    const stored = await sidecars.readSidecarState(ID)
    expect([stored?.complete, isDeepStrictEqual(stored?.session, SESSION)]).toEqual([true, true])
    expect(readdirSync(path(ID))).toEqual(['canon.jsonl', 'meta.json'])
  })

  test.each(['EBUSY', 'EIO'])('is not taken for none when it cannot be read for a moment (%s)', async (code) => {
    const { sidecars } = open()
    await sidecars.writeSidecar(ID, SESSION)
    vi.mocked(openFile).mockRejectedValueOnce(Object.assign(new Error('held'), { code }))
    const read = sidecars.readSidecarState(ID)
    if (code === 'EIO') await expect(read).rejects.toThrow('held')
    else expect((await read)?.session.messages).toHaveLength(2)
  })

  test('is read as far as it goes', async () => {
    const { sidecars, path } = open()
    expect(await sidecars.readSidecarState(ID)).toBeNull()
    mkdirSync(path(ID))
    writeFileSync(path(ID, 'canon.jsonl'), '{\n{"blocks":[]}\n\n[]\n')
    expect(await sidecars.readSidecarState(ID)).toMatchObject({
      complete: false,
      session: { messages: [{}], report: { warnings: ['сайдкар: пропущено битых строк — 2'] } },
    })
  })
})

describe('links', () => {
  test('a patch clears what it names without a value, and keeps the rest', async () => {
    const { links, reopened } = open()
    await links.upsertLink({
      conversationId: ID,
      cwd: '/shop',
      paneId: 'p',
      entry: { ...A, path: '/a', readCursor: {} },
    })
    for (let at = 0; at <= 50; at++) {
      await links.upsertLink({
        conversationId: ID,
        handoff: { at, from: A, to: B, messages: 0, mode: 'native', warnings: [] },
      })
    }
    await links.upsertLink({ conversationId: ID, cwd: '', entry: { ...A, readCursor: undefined } })
    await links.flushLinks()
    const link = await reopened().getLink(ID)
    expect(link?.links).toEqual([{ ...A, cwd: '/shop', state: 'ok', path: '/a' }])
    expect([link?.head, link?.paneId, link?.handoffs.length, link?.handoffs[0]?.at]).toEqual([A, 'p', 50, 1])
  })

  test('the file is one JSON text with an indent, although it is written piece by piece', async () => {
    const { links, path } = open()
    for (const conversationId of [ID, 'c_zz']) await links.upsertLink({ conversationId, title: 'a\nb', entry: A })
    await links.flushLinks()
    const text = readFileSync(path('links.json'), 'utf8')
    const stored = JSON.parse(text)
    expect(Object.keys(stored.conversations)).toEqual([ID, 'c_zz'])
    expect(text).toBe(JSON.stringify(stored, null, 2))
  })

  test('a damaged file is moved aside, and its copy taken', async () => {
    const { folder, links, path, reopened } = open()
    vi.spyOn(console, 'error').mockImplementation(() => {})
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    for (const title of ['раньше', 'позже']) {
      await links.upsertLink({ conversationId: ID, title })
      await links.flushLinks()
    }
    writeFileSync(path('links.json'), '{"conversations":[]}')
    expect((await reopened().getLink(ID))?.title).toBe('раньше')
    expect(readdirSync(folder)).toEqual(['links.json.bak', expect.stringMatching(/^links\.json\.broken-\d+$/)])
  })

  test('a file that is only held by another program is neither damaged nor written over', async () => {
    const { folder, links, reopened } = open()
    vi.spyOn(console, 'error').mockImplementation(() => {})
    for (const title of ['раньше', 'позже']) {
      await links.upsertLink({ conversationId: ID, title })
      await links.flushLinks()
    }
    vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error('EIO'), { code: 'EIO' }))
    const held = reopened()
    expect((await held.getLink(ID))?.title).toBe('раньше')
    await held.upsertLink({ conversationId: ID, title: 'по старой копии' })
    await held.flushLinks()
    expect((await reopened().getLink(ID))?.title).toBe('позже')
    expect(readdirSync(folder)).toEqual(['links.json', 'links.json.bak'])
  })

  test('a change is saved by itself', async () => {
    const { links, path } = open()
    await links.upsertLink({ conversationId: ID })
    await vi.waitUntil(() => existsSync(path('links.json')), { timeout: 10_000 })
  })

  test('what a full disk refuses is written at the next chance', async () => {
    const { links, path, read } = open()
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    await links.upsertLink({ conversationId: ID })
    mkdirSync(path('links.json'))
    await links.flushLinks()
    expect(logged).toHaveBeenCalledOnce()
    rmSync(path('links.json'), { recursive: true })
    await links.flushLinks()
    expect(Object.keys(read('links.json').conversations)).toEqual([ID])
  })

  test('twenty panes that start or end together cost one write', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const { links, path, read } = open()
    const ids = Array.from({ length: 20 }, (_, at) => `c_${at}`)
    const claims = ids.map((id) => links.claimSession({ conversationId: id, paneId: id, sessionId: id }, () => true))
    await Promise.all(claims)
    await links.releaseSession('c_0', 'c_0')
    expect(existsSync(path('links.json'))).toBe(false)
    vi.advanceTimersByTime(2000)
    vi.useRealTimers()
    await vi.waitUntil(() => existsSync(path('links.json')), { timeout: 10_000 })
    expect(Object.values(read('links.json').conversations)).toHaveLength(20)
  })

  test('the check finds files replaced, emptied and gone', async () => {
    const { links, path } = open()
    const file = path('session')
    writeFileSync(file, '{}\n')
    await links.upsertLink({ conversationId: ID, entry: { ...A, path: file, readCursor: { bytes: 4 } } })
    const check = async () => (await links.verifyLinks(ID))?.links[0]
    expect(await check()).toMatchObject({ state: 'stale', readCursor: undefined })
    expect(await check()).toMatchObject({ state: 'ok', lastSeenSize: 3 })
    utimesSync(file, 1000, 1000)
    expect(await check()).toMatchObject({ state: 'stale' })
    writeFileSync(file, '')
    expect(await check()).toMatchObject({ state: 'missing' })
    writeFileSync(file, '{}\n')
    expect(await check()).toMatchObject({ state: 'ok' })
    rmSync(file)
    expect(await check()).toMatchObject({ state: 'missing' })
  })

  test.each([
    { what: 'is gone with its folder', file: 'store/gone/a', days: [0, 29, 31, 62], left: [1, 1, 0, undefined] },
    { what: 'never came: nothing was said', days: [0, 31, 62], left: [1, 0, undefined] },
    { what: 'is there', file: 'store/here/a', days: [0, 400], left: [1, 1] },
    { what: 'lies on a disk that is not mounted', file: 'disk/projects/shop/a', days: [0, 400], left: [1, 1] },
    { what: 'lies behind a link to such a disk', file: 'store/link/a', days: [0, 400], left: [1, 1] },
    { what: 'was away for a while', file: 'store/back/a', days: [0, 20, 40, 60], left: [1, 1, 1, 1] },
    { what: 'has moved', file: 'store/gone/a', found: 'store/here/a', days: [0, 31, 62], left: [1, 1, 1] },
    { what: 'is gone, while a pane names it', file: 'store/gone/a', inPane: true, days: [0, 400], left: [1, 1] },
    { what: 'is no file: OpenCode has it', entry: C, days: [0, 400], left: [1, 1] },
  ])('a session whose file $what', async ({ file, found, inPane = false, entry = A, days, left }) => {
    const { links, sidecars, path } = open()
    for (const folder of ['store/here', 'disk']) mkdirSync(path(folder), { recursive: true })
    writeFileSync(path('store/here/a'), '')
    symlinkSync(path('disk/projects/shop'), path('store/link'))
    await sidecars.writeSidecar(ID, sessionOf([]))
    await links.upsertLink({ conversationId: ID, entry: { ...entry, path: file && path(file) } })
    const upkeep = { isWanted: () => inPane, locate: async () => found && path(found) }
    const now = Date.now()
    const seen: (number | undefined)[] = []
    for (const day of days) {
      if (day === 20) mkdirSync(path('store/back'))
      if (day === 20) writeFileSync(path('store/back/a'), '')
      if (day === 40) rmSync(path('store/back'), { recursive: true })
      await links.gcLinks(upkeep, now + day * DAY_MS)
      seen.push((await links.getLink(ID))?.links.length)
    }
    expect([seen, existsSync(path(ID))]).toEqual([left, left.at(-1) !== undefined])
  })

  test('a session that cannot be looked for keeps nothing else from being tidied, and stays', async () => {
    const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => complaint.mockRestore())
    const { links, path } = open()
    mkdirSync(path('store/here'), { recursive: true })
    const gone = path('store/gone/a')
    await links.upsertLink({ conversationId: ID, entry: { ...A, path: gone } })
    await links.upsertLink({ conversationId: 'c_00000002', entry: { ...A, sessionId: 'lost', path: gone } })
    const locate = async ({ sessionId }: { sessionId: string }) => {
      if (sessionId === A.sessionId) throw new Error('EACCES')
      return undefined
    }
    for (const day of [0, 31]) await links.gcLinks({ isWanted: () => false, locate }, Date.now() + day * DAY_MS)
    expect((await links.getLink(ID))?.links).toHaveLength(1)
    expect((await links.getLink('c_00000002'))?.links).toEqual([])
  })

  test('the transcript of a removed conversation stays for a month: an agent may have been told to read it', async () => {
    const { links, sidecars, path } = open()
    await links.upsertLink({ conversationId: ID })
    await sidecars.writeSidecar(ID, SESSION)
    await sidecars.writeTranscript({ ...SESSION, conversationId: ID })
    await links.forgetConversation(ID)
    const upkeep = { isWanted: () => false, locate: async () => undefined }
    await links.gcLinks(upkeep, Date.now() + 29 * DAY_MS)
    expect(readdirSync(path(ID))).toEqual(['transcript.md'])
    await links.gcLinks(upkeep, Date.now() + 31 * DAY_MS)
    expect(existsSync(path(ID))).toBe(false)
  })

  test('of two claims at once one wins, until its pane is dead', async () => {
    const { links } = open()
    await links.upsertLink({ conversationId: ID, title: 'Вход', entry: A })
    const claim = (paneId: string, conversationId = ID, alive = true) =>
      links.claimSession({ conversationId, paneId, ...A }, () => alive)
    expect(await Promise.all([claim('p1'), claim('p2'), claim('p3', 'c_00000002')])).toMatchObject([
      { ok: true },
      { message: expect.stringContaining('«Вход»'), heldBy: { paneId: 'p1' } },
      { ok: false },
    ])
    expect(await claim('p2', ID, false)).toEqual({ ok: true })
    await links.releaseSession(ID, 'p1')
    expect((await links.getLink(ID))?.paneId).toBe('p2')
  })
})

test('labels are cleaned, changed one after the other, and limited in number', async () => {
  const { folder, path, read } = open()
  const many = Object.fromEntries(Array.from({ length: 4998 }, (_, at) => [`k${at}`, { pinned: true }]))
  writeFileSync(
    path('labels.json'),
    JSON.stringify({ labels: { ...many, odd: { pinned: 'yes' }, '..': { title: 'x' } } }),
  )
  const { setLabel } = createLabels(folder)
  const answers = await Promise.all([
    setLabel('claude|a', { title: ` ${'я'.repeat(300)}` }),
    setLabel('claude|a', { pinned: true }),
    setLabel('__proto__', { title: 'б' }),
    setLabel('full', { pinned: true }),
    setLabel('k0', { pinned: false, title: ' ' }),
    setLabel('../x', { pinned: true }),
  ])
  expect(answers).toEqual([true, true, true, false, true, false])
  const { labels } = read('labels.json')
  expect([labels['claude|a'], labels.k0, Object.keys(labels).length]).toEqual([
    { title: 'я'.repeat(200), pinned: true },
    undefined,
    4999,
  ])
})

test('a label that could not be written does not hold', async () => {
  const { folder, path } = open()
  const { loadLabels, setLabel } = createLabels(folder)
  await setLabel('a', { title: 'прежнее' })
  rmSync(path('labels.json'))
  mkdirSync(path('labels.json'))
  await expect(setLabel('a', { title: 'новое' })).rejects.toThrow()
  expect((await loadLabels()).get('a')?.title).toBe('прежнее')
})
