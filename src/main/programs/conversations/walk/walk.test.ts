// Conversations walk at random between the programs, panes and chats. What was said is kept in a plain list beside them, and
// wherever a conversation goes on, its session must hold all of that once and in order, or the user was told what it lacks.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { noWorkspaces } from '#main/base/platform/testing'
import { createSessionRegistry, sessionRegistry } from '#main/programs/sessions'
import type { CanonSession } from '#shared/programs/canon'
import { messageOf, sessionOf } from '#shared/programs/canon/testing'
import { normalizeSettings } from '#shared/programs/settings'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createConversations } from '../subsystem.ts'
import { testFolder } from '../test-world.ts'
import type { HandoffRequest } from '../types.ts'
import { claudeCode, codexCli, openCode, type Program, type Step } from './programs.ts'

/** `SEED=1 WALKS=1000 STEPS=30 LONG=10000 npx vitest run --project unit walk` tries more. */
const SEED = Number(process.env.SEED ?? 1)
const WALKS = Number(process.env.WALKS ?? 4)
const STEPS = Number(process.env.STEPS ?? 12)
/** For a walk that never ends: one takes seconds. */
const WALK_LIMIT_MS = 60_000
/** the messages of a long stretch of work */
const LONG = Number(process.env.LONG ?? 600)

type Place = 'claude' | 'codex' | 'opencode'
const PLACES: readonly Place[] = ['claude', 'codex', 'opencode']

const opencodes = vi.hoisted(() => ({ run: undefined as unknown, major: 1 }))
vi.mock('../../sessions/opencode/program.ts', async (original) => ({
  ...(await original<object>()),
  findOpencode: async () => opencodes,
}))

/** A conversation as its user knows it. */
interface Walk {
  conversationId?: string
  at: Place
  sessionId: string
  /** The words of all that was said and not taken back. */
  said: string[]
  inChat: boolean
  /** by session: what the user was told that it lacks */
  lacks: Map<string, Set<string>>
  /** what is lost for good, as the user was told */
  gone: Set<string>
  /** What was taken back since the last move comes again when the session is gone. */
  wentBack?: boolean
  /** It has moved with something said in it: what never has is only in its session. */
  isKept?: boolean
  /** Typed, and not taken up by the program yet. */
  waiting: string[]
}

/** Numbers that are the same at every run. */
function randomFrom(seed: number) {
  let state = (seed * 7919) % 2_147_483_648
  return (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return Math.floor((state / 2_147_483_648) * below)
  }
}

/** What may lack, by the words with which the user is told. */
const TOLD = /не влезла в бюджет|вложения не переносятся/
const TOLD_FOR_GOOD = /сжал контекст: от ранней части|могло в неё не войти/

function createWorld(home: string, major: 1 | 2) {
  const cwd = join(home, 'project')
  mkdirSync(cwd, { recursive: true })
  const stores = { CLAUDE_CONFIG_DIR: join(home, 'claude'), CODEX_HOME: join(home, 'codex') }
  for (const [name, folder] of Object.entries(stores)) vi.stubEnv(name, folder)
  const opencode = openCode(major, cwd)
  Object.assign(opencodes, { run: opencode.run, major })
  const programs: Record<Place, Program> = {
    claude: claudeCode(stores.CLAUDE_CONFIG_DIR, cwd),
    codex: codexCli(stores.CODEX_HOME, cwd),
    opencode: opencode.program,
  }
  const settings = normalizeSettings({})
  const start = () =>
    createConversations({
      sessionsDir: join(home, 'sessions'),
      settings: { current: () => settings },
      state: noWorkspaces,
      adapters: createSessionRegistry(sessionRegistry.ADAPTERS),
      isPaneAlive: () => false,
      isLimitLine: () => false,
      inChats: async () => [],
    })
  return { cwd, programs, start }
}

async function walk(seed: number) {
  const random = randomFrom(seed)
  const oneOf = <T>(all: readonly T[]): T => all[random(all.length)]!
  const home = testFolder()
  const { cwd, programs, start } = createWorld(home, random(2) ? 2 : 1)
  let conversations = start()
  const trace: string[] = []
  let count = 0
  const word = (kind: string) => `#${kind}${++count}#`

  function turn(calls = random(4)): Step[] {
    const begin = oneOf(['prompt', 'prompt', 'paste', 'picture'] as const)
    const steps: Step[] = [{ kind: begin, words: [word(begin === 'picture' ? 'i' : 'p')] }]
    for (let call = 0; call < calls; call++) {
      if (random(3) === 0) steps.push({ kind: 'thought', words: [] })
      const pairs = random(4) === 0 ? 2 : 1
      const result = () => word(random(20) === 0 ? 'log' : 'r')
      steps.push({ kind: 'calls', words: Array.from({ length: pairs }, () => [word('c'), result()]).flat() })
      if (random(8) === 0) steps.push({ kind: 'added', words: [word('p')] })
    }
    return [
      ...steps,
      random(6) === 0 ? { kind: 'stopped', words: [word('c')] } : { kind: 'answer', words: [word('a')] },
    ]
  }
  /** Calls that run side by side are all there before their results. */
  const wordsOf = (steps: readonly Step[], at: Place) =>
    steps.flatMap(({ words }) =>
      at !== 'opencode' ? [...words.filter((_, i) => i % 2 === 0), ...words.filter((_, i) => i % 2 === 1)] : words,
    )

  /** The program works, and time passes. */
  function work(at: Place, steps: readonly Step[], sessionId?: string): string {
    const id = programs[at].work(steps, sessionId)
    vi.setSystemTime(Date.now() + 1000 * (steps.length + 1))
    return id
  }
  function write(one: Walk, steps: readonly Step[]) {
    one.sessionId = work(one.at, steps, one.sessionId || undefined)
    one.said.push(...wordsOf(steps, one.at))
  }
  const takeTurn = (one: Walk, calls?: number) => write(one, turn(calls))

  function begin(): Walk {
    const one: Walk = {
      at: oneOf(PLACES),
      sessionId: '',
      said: [],
      inChat: random(4) === 0,
      lacks: new Map(),
      gone: new Set(),
      waiting: [],
    }
    takeTurn(one)
    return one
  }

  const history = (one: Walk) => async (): Promise<CanonSession> =>
    sessionOf(one.said.map((said, at) => messageOf(`chat${at}`, said.startsWith('#p') ? 'user' : 'assistant', said)))

  /** Holds the session against the list. */
  function check(one: Walk, at: Place, sessionId: string, warnings: readonly string[]) {
    const held = programs[at].held(sessionId)
    expect(new Set(held).size, `twice in ${at}`).toBe(held.length)
    const has = new Set(held)
    expect(held.join(' '), `the order in ${at}`).toBe(one.said.filter((each) => has.has(each)).join(' '))
    const known = one.lacks.get(sessionId)
    const missing = one.said.filter((each) => !has.has(each))
    const untold = missing.filter((each) => !known?.has(each) && !one.gone.has(each))
    const told = warnings.join()
    expect(told, `a false alarm in ${at}`).not.toMatch(/не перенесён|нераспознан/)
    if (TOLD_FOR_GOOD.test(told)) one.gone = new Set([...one.gone, ...untold])
    else if (!TOLD.test(told)) expect(untold, `lost on the way to ${at}: ${told}`).toEqual([])
    one.lacks.set(sessionId, new Set(missing))
  }

  /** The conversation is what its session has now. What that lacks may still be in our copy, and may not. */
  function takeAsItIs(one: Walk) {
    const lacks = one.lacks.get(one.sessionId) ?? []
    const has = new Set([...programs[one.at].held(one.sessionId), ...lacks, ...one.waiting])
    one.said = one.said.filter((each) => has.has(each))
    one.gone = new Set([...one.gone, ...lacks])
  }

  /** The pane goes with its session into the branch that was split off. */
  function follow(one: Walk, branch: string) {
    trace.push('split off')
    one.conversationId = branch
    takeAsItIs(one)
  }

  async function move(one: Walk, to: Place, copy: boolean): Promise<Walk | undefined> {
    const from = { provider: one.at, sessionId: one.sessionId, cwd }
    const request: HandoffRequest = {
      conversationId: one.conversationId,
      to,
      cwd,
      ...((!one.conversationId || one.inChat) && { from }),
      ...(one.inChat && { inChat: true, history: history(one) }),
    }
    const run = (more = {}) => conversations[copy ? 'transferCopy' : 'handoff']({ ...request, ...more })
    const result = await run().catch(async (error: Error) => {
      if (!error.message.includes('История CLI изменилась') || !one.wentBack) throw error
      // The user takes the conversation along as it is now.
      trace.push('as a branch')
      takeAsItIs(one)
      return run({ asBranch: true })
    })
    if (result.forkedTo && result.error?.startsWith('Беседа разошлась')) {
      // The user tries again.
      follow(one, result.forkedTo)
      return move(one, to, copy)
    }
    expect(result.error).toBeUndefined()
    const { sessionId = '', conversationId, warnings } = result
    const moved = { ...one, at: to, sessionId, conversationId, said: [...one.said], lacks: new Map(one.lacks) }
    if (to !== one.at) Object.assign(moved, { wentBack: false, isKept: moved.said.length > 0 })
    check(moved, to, sessionId, warnings)
    if (copy) {
      one.gone = moved.gone
      one.conversationId = result.link?.forkedFrom?.conversationId
      return { ...moved, inChat: false, waiting: [] }
    }
    Object.assign(one, moved)
    return undefined
  }

  /** The user takes the conversation along while the program works, and what he has typed waits to be taken up. */
  async function moveAtWork(one: Walk, to: Place, copy: boolean): Promise<Walk | undefined> {
    const steps: Step[] = [
      { kind: 'prompt', words: [word('p')] },
      { kind: 'open', words: [word('c')] },
    ]
    // The other programs keep such a prompt to themselves.
    const waiting = one.at === 'claude' ? [word('p')] : []
    if (waiting.length > 0) steps.push({ kind: 'waiting', words: waiting })
    write(one, steps)
    const { at, sessionId } = one
    one.waiting = waiting
    const copied = await move(one, to, copy)
    one.waiting = []
    if (copy && waiting.length > 0) work(at, [{ kind: 'taken', words: waiting }], sessionId)
    return copied
  }

  const walks = [begin()]
  try {
    for (let step = 0; step < STEPS; step++) {
      const one = oneOf(walks)
      const what = random(100)
      vi.setSystemTime(Date.now() + 1000)
      const note = (text: string) => trace.push(`${one.at} ${walks.indexOf(one)}: ${text}`)
      if (what < 30) {
        note('work')
        takeTurn(one)
      } else if (what < 33) {
        note('long work')
        takeTurn(one, LONG / 2)
      } else if (what < 40) {
        const prompt = oneOf(one.said.filter((each) => each.startsWith('#p')).slice(-3))
        const { compact, compactFrom } = programs[one.at]
        const isPart = compactFrom && prompt && random(2) === 0
        note(isPart ? `compact from ${prompt}` : 'compact')
        if (isPart) compactFrom(one.sessionId, prompt)
        else compact?.(one.sessionId, random(2) * random(9))
      } else if (what < 47) {
        const prompts = one.said.filter((each) => each.startsWith('#p')).slice(-3)
        const back = prompts[0] && oneOf(prompts)
        // A prompt that was added within a turn can't be gone back to.
        if (
          back &&
          programs[one.at].held(one.sessionId).includes(back) &&
          programs[one.at].goBack?.(one.sessionId, back)
        ) {
          note(`go back to ${back}`)
          one.said = one.said.slice(0, one.said.indexOf(back))
          one.wentBack = true
          if (!programs[one.at].tellsAtOnce || random(2)) takeTurn(one)
        }
      } else if (what < 52) {
        note('restart')
        await conversations.flushLinks()
        conversations = start()
      } else if (what < 57 && one.conversationId) {
        note('sync')
        const synced = await conversations.syncConversation(one.conversationId)
        expect(synced.error ?? '').toMatch(/^$|История CLI изменилась|История головы разошлась/)
        if (synced.forkedTo) follow(one, synced.forkedTo)
        for (const { provider, sessionId } of synced.delivered)
          check(one, provider as Place, sessionId, synced.warnings)
      } else if (what < 60 && one.said.length > 0 && !one.wentBack && !one.inChat && one.isKept) {
        // A program forgets a session after a month. OpenCode itself says so when a pane opens one that is gone.
        const to = oneOf(PLACES.filter((place) => place !== 'opencode' || place !== one.at))
        note(`session is gone, move to ${to}`)
        programs[one.at].lose(one.sessionId)
        await move(one, to, false)
      } else if (what < 65) {
        const to = oneOf(PLACES.filter((place) => place !== one.at))
        const copies = walks.length < 4 && random(2) === 0
        note(`${copies ? 'copy' : 'move'} to ${to} while it works`)
        const copy = await moveAtWork(one, to, copies)
        if (copy) walks.push(copy)
      } else if (what < 72 && walks.length < 4) {
        const to = oneOf(PLACES)
        note(`copy to ${to}`)
        const copy = await move(one, to, true)
        if (copy) walks.push(copy)
      } else {
        const to = oneOf(PLACES)
        note(`move to ${to}`)
        await move(one, to, false)
      }
    }
  } catch (error) {
    throw new Error(`SEED=${seed}:\n${trace.join('\n')}\n${error instanceof Error ? error.message : error}`, {
      cause: error,
    })
  } finally {
    await conversations.flushLinks()
    removeFolder(home)
  }
}

test(
  'conversations lose nothing on their ways',
  async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const failures: string[] = []
    for (let seed = SEED; seed < SEED + WALKS; seed++) {
      await walk(seed).catch((error: Error) => failures.push(error.message))
    }
    expect(failures.slice(0, 3).join('\n\n'), `${failures.length} of ${WALKS}`).toBe('')
  },
  WALKS * WALK_LIMIT_MS,
)
