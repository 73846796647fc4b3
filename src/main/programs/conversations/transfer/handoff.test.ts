import {
  appendFileSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { resetClaudeSessionCache } from '#main/programs/sessions'
import { isHandshake } from '#shared/programs/canon'
import { messageOf } from '#shared/programs/canon/testing'
import type { BridgeProgress } from '#shared/programs/conversations'
import { createWorld, PROJECT } from '../test-world.ts'
import {
  addCodexTurn,
  appendRecords,
  claudeTool,
  claudeTranscript,
  claudeTurn,
  readRecords,
  spokenTexts,
} from '../testing.ts'

const withoutNotes = (texts: string[]) => texts.filter((text) => !isHandshake(text)).join(' ')
const said = (path = '') => withoutNotes(spokenTexts(path))
const bytesOf = (...paths: (string | undefined)[]) => paths.map((path = '') => readFileSync(path, 'utf8'))

/** What the programs add when they are merely opened and closed. */
function reopen({ claude }: ReturnType<typeof createWorld>, rollout = '') {
  appendRecords(claude.path, { type: 'cost-state' }, { type: 'permission-mode', permissionMode: 'default' })
  appendRecords(rollout, { type: 'event_msg', payload: { type: 'thread_settings_applied' } })
}

describe('a hand-off', () => {
  test('twice round all programs brings every turn to each, once and in order', async () => {
    const world = createWorld()
    const { claude, opencode, handTo } = world
    const expected = ['в1 о1']
    const turn = (): [string, string] => {
      const number = expected.length + 1
      expected.push(`в${number} о${number}`)
      return [`в${number}`, `о${number}`]
    }
    for (let round = 0; round < 2; round++) {
      const { path } = await handTo('codex')
      expect(said(path)).toBe(expected.join(' '))
      addCodexTurn(path!, ...turn())
      const { sessionId = '' } = await handTo('opencode')
      expect(withoutNotes(opencode.textsOf(sessionId))).toBe(expected.join(' '))
      const [question, answer] = turn()
      opencode.say(sessionId, 'user', question)
      opencode.say(sessionId, 'assistant', answer)
      reopen(world, path)
      const back = await handTo('claude')
      expect([back.sessionId, back.link?.links.length, said(claude.path)]).toEqual([
        claude.sessionId,
        3,
        expected.join(' '),
      ])
      claude.add(...claudeTurn(...turn()))
    }
  })

  test('does not take a tool call that came back flattened for a new message', async () => {
    const { claude, handTo } = createWorld()
    claude.add(...claudeTool('ls', 'login.ts'), ...claudeTool('pwd', '').slice(0, 1))
    await handTo('opencode')
    await handTo('claude')
    expect(said(claude.path)).toBe('в1 о1')
    expect(bytesOf(claude.path)[0]?.match(/"tool_result"/g)).toHaveLength(2)
  })

  test('takes along what was typed while the program worked, and tells of it as unanswered only once', async () => {
    const { claude, handTo } = createWorld()
    appendRecords(claude.path, { type: 'queue-operation', operation: 'enqueue', content: 'вдогонку' })
    const first = await handTo('codex')
    const [note] = spokenTexts(first.path!)
    expect([note, said(first.path)]).toEqual([expect.stringContaining('1. вдогонку'), 'в1 о1 вдогонку'])
    addCodexTurn(first.path!, 'в2', 'о2')
    await handTo('claude')
    expect(said(claude.path)).toBe('в1 о1 вдогонку в2 о2')
    claude.add(...claudeTurn('в3', 'о3'))
    await handTo('codex')
    expect(said(first.path)).toBe('в1 о1 вдогонку в2 о2 в3 о3')
    expect(
      spokenTexts(first.path!)
        .join()
        .match(/1\. вдогонку/g),
    ).toHaveLength(1)
  })

  test('brings a prompt that waited back also when it was handed on twice from there', async () => {
    const { claude, handTo } = createWorld()
    appendRecords(claude.path, { type: 'queue-operation', operation: 'enqueue', content: 'вдогонку' })
    const { sessionId = '', path = '' } = await handTo('codex')
    await handTo('opencode', { from: claude.from })
    addCodexTurn(path, 'в2', 'о2')
    await handTo('claude', { from: { provider: 'codex', sessionId, cwd: PROJECT } })
    expect(said(claude.path)).toBe('в1 о1 вдогонку в2 о2')
  })

  test('takes the command that ended Claude Code for no turn', async () => {
    const { claude, handTo } = createWorld()
    await handTo('codex')
    claude.add({ type: 'user', content: '<command-name>/exit</command-name>' })
    expect(await handTo('claude')).toMatchObject({ ok: true, sessionId: claude.sessionId })
  })

  test.each(['claude', 'opencode'] as const)('splits off a target in %s that has a turn of its own', async (target) => {
    const { claude, opencode, handTo, conversations, conversationId, sessionsDir } = createWorld()
    const { sessionId = '' } = await handTo('opencode')
    addCodexTurn((await handTo('codex')).path!, 'в2', 'о2')
    await conversations.syncConversation(conversationId)
    if (target === 'claude') claude.add(...claudeTurn('своё', 'да'))
    else opencode.say(sessionId, 'user', 'своё')
    const held = () => [bytesOf(claude.path), opencode.textsOf(sessionId)]
    const before = held()

    const { code, error, forkedTo = '' } = await handTo(target)
    expect([code, error]).toEqual(['failed', expect.stringContaining(`В сессии ${target} появился свой ход`)])
    expect(held()).toEqual(before)
    expect(await conversations.getLink(forkedTo)).toMatchObject({ title: 'в1 (ветка)', links: [{ provider: target }] })
    expect(readRecords(join(sessionsDir, forkedTo, 'canon.jsonl'))).toHaveLength(4)
    expect(await handTo(target)).toMatchObject({ ok: true })
    expect(held()).toEqual(before)
  })

  test.each(['claude', 'codex'] as const)(
    'leads on to %s after a limit, with all that was said since',
    async (next) => {
      const { home, claude, handTo } = createWorld()
      claude.add(...claudeTurn('в2', 'Лимит исчерпан'))
      const { path = '' } = await handTo('codex', { purpose: 'continue', reason: { kind: 'limit' } })
      addCodexTurn(path, 'Продолжай', 'о2')
      const moved = await handTo(next, { paneId: 'p1', env: { CODEX_HOME: join(home, 'second') } })
      expect([moved.error, said(moved.path)]).toEqual([undefined, 'в1 о1 в2 Лимит исчерпан Продолжай о2'])
    },
  )

  test('writes no more into a session that would lose it with the next prompt', async () => {
    const { claude, opencode, handTo } = createWorld()
    const { sessionId } = await handTo('opencode')
    await handTo('claude')
    claude.add(...claudeTurn('в2', 'о2'))
    const { read } = opencode.adapter
    opencode.adapter.read = async (...call) => ({ ...(await read(...call)), takesNoMore: true })
    const again = await handTo('opencode')
    expect(again.sessionId).not.toBe(sessionId)
    expect(withoutNotes(opencode.textsOf(again.sessionId))).toBe('в1 о1 в2 о2')
  })

  test('goes on only in a session that the account of the pane has', async () => {
    const { home, claude, handTo } = createWorld()
    const ask = async (folder: string) => {
      const { path } = await handTo('codex', { paneId: 'p1', env: { CODEX_HOME: join(home, folder) } })
      await handTo('claude')
      claude.add(...claudeTurn('в', 'о'))
      return path
    }
    const first = await ask('codex')
    const second = await ask('second')
    expect([first, second].map((path = '') => path.slice(home.length + 1).split('/')[0])).toEqual(['codex', 'second'])
    expect([await ask('second'), await ask('codex')]).toEqual([second, first])
    expect([said(first), said(second)]).toEqual(['в1 о1 в о в о в о', 'в1 о1 в о в о'])
  })

  test('takes a conversation of Codex along when the account of the pane is another one', async () => {
    const { home, handTo } = createWorld()
    const first = await handTo('codex')
    addCodexTurn(first.path!, 'в2', 'о2')
    const request = { paneId: 'p1', env: { CODEX_HOME: join(home, 'second') } }
    const { path = '', sessionId } = await handTo('codex', request)
    expect([path.startsWith(request.env.CODEX_HOME), said(path)]).toEqual([true, 'в1 о1 в2 о2'])
    expect(await handTo('codex', request)).toMatchObject({ sessionId, messages: 0 })
    addCodexTurn(path, 'в3', 'о3')
    expect(await handTo('codex', { paneId: 'p1' })).toMatchObject({ sessionId: first.sessionId })
    expect(said(first.path)).toBe('в1 о1 в2 о2 в3 о3')
  })

  test('finds what was said on an account that has been removed since', async () => {
    const { home, claude, handTo } = createWorld()
    const { path = '' } = await handTo('codex', { paneId: 'p1', env: { CODEX_HOME: join(home, 'second') } })
    addCodexTurn(path, 'в2', 'о2')
    // The main account gets the conversations.
    renameSync(join(home, 'second'), join(home, 'codex'))
    expect((await handTo('claude')).error).toBeUndefined()
    expect(said(claude.path)).toBe('в1 о1 в2 о2')
  })

  test('finds the session that Claude Code has taken along into a worktree', async () => {
    const { claude, claudeHome, handTo } = createWorld()
    await handTo('codex')
    await handTo('claude')
    claude.add(...claudeTurn('в2', 'о2'))
    const { path } = claudeTranscript(claudeHome, `${PROJECT}/.claude/worktrees/login`, claude.sessionId)
    renameSync(claude.path, path)
    resetClaudeSessionCache()
    const handed = await handTo('codex')
    expect([handed.error, handed.warnings, said(handed.path)]).toEqual([undefined, [], 'в1 о1 в2 о2'])
    expect(await handTo('claude')).toMatchObject({ path, sessionId: claude.sessionId })
  })

  test('copies what only one account can read for that account alone', async () => {
    const { home, handTo, conversations, conversationId } = createWorld()
    const { path = '' } = await handTo('codex')
    appendRecords(path, { type: 'response_item', payload: { type: 'reasoning', encrypted_content: 'тайна' } })
    addCodexTurn(path, 'в2', 'о2')
    const copyIn = async (folder: string) => {
      const request = { conversationId, to: 'codex', env: { CODEX_HOME: join(home, folder) } } as const
      return bytesOf((await conversations.transferCopy(request)).path)[0]
    }
    expect(await copyIn('codex')).toContain('тайна')
    expect(await copyIn('second')).not.toContain('тайна')
  })

  test('makes a new session in the place of one that is gone', async () => {
    const { claude, opencode, handTo } = createWorld()
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    await handTo('opencode')
    rmSync(claude.path)
    expect(said((await handTo('claude')).path)).toBe('в1 о1')
    opencode.sessions.clear()
    const { link, path } = await handTo('opencode')
    expect(withoutNotes(opencode.textsOf('ses_2'))).toBe('в1 о1')
    expect([path, link?.links.map(({ provider }) => provider)]).toEqual([undefined, ['claude', 'opencode']])
  })

  test('goes on in the folder of the pane, where a session that stays in its own cannot follow', async () => {
    const { handTo, opencode } = createWorld()
    const copy = `${PROJECT}-worktrees/p-1`
    const folders: (string | undefined)[] = []
    for (const cwd of [PROJECT, PROJECT, copy, copy]) {
      const { sessionId = '' } = await handTo('opencode', { cwd })
      folders.push(`${sessionId} ${opencode.folders.get(sessionId)}`)
      await handTo('claude', { cwd })
    }
    expect(folders).toEqual([`ses_1 ${PROJECT}`, `ses_1 ${PROJECT}`, `ses_2 ${copy}`, `ses_2 ${copy}`])
  })

  test('goes on in the same session where the project was opened by a link, and the program tells what is behind it', async () => {
    const { home, handTo, opencode } = createWorld()
    const cwd = join(home, 'link')
    symlinkSync(home, cwd, 'junction')
    const { sessionId = '' } = await handTo('opencode', { cwd })
    opencode.folders.set(sessionId, realpathSync(home))
    await handTo('claude', { cwd })
    expect((await handTo('opencode', { cwd })).sessionId).toBe(sessionId)
  })

  test('that failed to write can be tried again, and its progress has ended', async () => {
    const { opencode, handTo, conversations } = createWorld()
    const events: BridgeProgress[] = []
    conversations.on('progress', (event) => events.push(event))
    addCodexTurn((await handTo('codex')).path!, 'в2', 'о2')
    vi.spyOn(opencode.adapter, 'write').mockRejectedValueOnce(new Error('импорт не удался'))
    events.length = 0
    expect(await handTo('opencode')).toMatchObject({ code: 'failed', error: 'импорт не удался' })
    expect(events.slice(-2)).toMatchObject([0, 4].map((done) => ({ phase: 'write', done, total: 4 })))
    expect(withoutNotes(opencode.textsOf((await handTo('opencode')).sessionId))).toBe('в1 о1 в2 о2')
  })

  test('tells its progress while our copy and the target are written, and its end only once', async () => {
    const { claude, handTo, conversations } = createWorld()
    claude.add(...claudeTurn('в2', 'о2'))
    const events: string[] = []
    conversations.on('progress', ({ phase, done, total }) => events.push(`${phase} ${done}/${total}`))
    await handTo('codex')
    expect(events.join()).toMatch(/^read 0\/1,(read \d\d\/100,){3}write 0\/4,.*write 1\/4,write 4\/4$/)
  })

  test('makes no empty prompts of what Codex tells its own model', async () => {
    const { claude, handTo } = createWorld()
    const { path = '' } = await handTo('codex')
    const items = [{ type: 'message', role: 'developer', content: [{ text: 'правила' }] }, { type: 'additional_tools' }]
    appendRecords(path, ...items.map((payload) => ({ type: 'response_item', payload })))
    addCodexTurn(path, 'в2', 'о2')
    await handTo('claude')
    expect(said(claude.path)).toBe('в1 о1 в2 о2')
    claude.add(...claudeTurn('в3', 'о3'))
    expect(said((await handTo('codex')).path)).toBe('в1 о1 правила в2 о2 в3 о3')
  })

  test('carries the whole of an answer that was half written when a copy was made', async () => {
    const { claude, handTo, conversations } = createWorld()
    const part = (text: string) => ({ type: 'assistant', content: '', message: { id: 'm', content: text } }) as const
    claude.add({ type: 'user', content: 'в2' }, part('начало'))
    await conversations.transferCopy({ to: 'codex', from: claude.from })
    claude.add(part('конец'))
    expect(said((await handTo('codex')).path)).toBe('в1 о1 в2 начало\nконец')
  })

  test('asked for twice at once writes once', async () => {
    const { conversations, claude } = createWorld()
    const request = { to: 'codex', from: claude.from } as const
    await conversations.handoff({ ...request, to: 'claude' })
    const again = { to: 'codex', conversationId: claude.conversationId } as const
    const [first, second] = await Promise.all([conversations.handoff(again), conversations.handoff(again)])
    expect([first.messages, second.messages, second.sessionId]).toEqual([2, 0, first.sessionId])
  })

  test('carries the session that the request names, also when the link had another head', async () => {
    const { handTo, newClaude } = createWorld()
    await handTo('codex')
    await handTo('claude')
    expect(said((await handTo('codex', { from: newClaude('в2', 'о2').from })).path)).toBe('в1 о1 в2 о2')
  })

  test('leaves a program that cannot be read by way of the session before it', async () => {
    const { handTo, home, claude } = createWorld()
    const { patch, link } = await handTo('generic', { cwd: home, customCommand: 'aider' })
    expect([patch?.seedPrompt, link?.handoffs[0]?.mode]).toEqual([expect.stringContaining('в1'), 'digest'])
    expect(await handTo('claude')).toMatchObject({
      sessionId: claude.sessionId,
      messages: 0,
      warnings: [expect.stringContaining('сказанное в прежней программе не перенесено')],
    })
    const onward = await handTo('codex', { customCommand: 'aider' })
    expect(said(onward.path)).toBe('в1 о1')
    expect(onward.patch?.customCommand, 'the command of the program that the pane leaves').toBeUndefined()
  })

  test('leaves a program that cannot be read also as a copy, by what was stored of it', async () => {
    const { conversations, claude, home } = createWorld()
    const request = { to: 'generic', cwd: home, customCommand: 'aider' } as const
    const { conversationId } = await conversations.transferCopy({ ...request, from: claude.from })
    expect(await conversations.planHandoff({ conversationId, to: 'codex' })).toMatchObject({ ok: true, messages: 2 })
    const onward = await conversations.handoff({ conversationId, to: 'codex' })
    expect([said(onward.path), onward.warnings[0]]).toEqual(['в1 о1', expect.stringContaining('по копии YeltoCode')])
  })

  test('takes along what the agent has gone on to say while a slow target was written', async () => {
    const { claude, handTo, opencode, livePanes } = createWorld()
    // Claude Code records each part of an answer as soon as it has it.
    const part = (text: string) => {
      const message = { role: 'assistant', id: 'msg_1', content: [{ type: 'text', text }] }
      return { type: 'assistant', content: [], message } as const
    }
    claude.add({ type: 'user', content: 'в2' }, part('сейчас'))
    appendRecords(claude.path, { type: 'queue-operation', operation: 'enqueue', content: 'в3' })
    livePanes.add('p1')
    const { write } = opencode.adapter
    vi.spyOn(opencode.adapter, 'write').mockImplementationOnce(async (input) => {
      const written = await write(input)
      claude.add(part('готово'))
      appendRecords(claude.path, { type: 'queue-operation', operation: 'dequeue' })
      claude.add(...claudeTurn('в3', 'о3'))
      return written
    })
    const { sessionId, messages } = await handTo('opencode', { paneId: 'p1' })
    // The prompt that waited had gone along already.
    expect([withoutNotes(opencode.textsOf(sessionId)), messages]).toEqual(['в1 о1 в2 сейчас в3 готово в3 о3', 8])
    expect(opencode.sessions.size).toBe(1)
  })

  test.each(['its target takes no more', 'its source is no longer as it was'])(
    'is done also when %s by then',
    async (why) => {
      const { claude, handTo, opencode, livePanes } = createWorld()
      livePanes.add('p1')
      const { write } = opencode.adapter
      const writing = vi.spyOn(opencode.adapter, 'write').mockImplementationOnce(async (input) => {
        const written = await write(input)
        if (why.startsWith('its source'))
          writeFileSync(claude.path, readFileSync(claude.path, 'utf8').replace('в1', 'иное'))
        claude.add(...claudeTurn('в2', 'о2'))
        return written
      })
      writing.mockRejectedValueOnce(new Error('нет места'))
      const result = await handTo('opencode', { paneId: 'p1' })
      expect(result).toMatchObject({ ok: true, messages: 2, warnings: [expect.stringContaining('во время переноса')] })
      expect(withoutNotes(opencode.textsOf(result.sessionId))).toBe('в1 о1')
    },
  )

  test('keeps what its target holds, however much is cut of the rest', async () => {
    const { claude, handTo, opencode, options } = createWorld()
    options.maxCarryMessages = 20
    for (let turn = 2; turn < 30; turn++) claude.add(...claudeTurn(`в${turn}`, `о${turn}`))
    const { sessionId = '', warnings } = await handTo('opencode')
    expect(warnings).toContain('беседа не влезла в бюджет переноса, выброшено сообщений из середины: 38')
    for (let turn = 0; turn < 15; turn++) opencode.say(sessionId, turn % 2 ? 'assistant' : 'user', `там${turn}`)
    const before = said(claude.path)
    expect((await handTo('claude')).sessionId).toBe(claude.sessionId)
    const there = Array.from({ length: 15 }, (_, turn) => `там${turn}`)
    expect(said(claude.path)).toBe([before, ...there].join(' '))
  })

  test.each([false, true])(
    'brings of what no model takes at once the latest, names the whole, and goes on from there (compacted: %s)',
    async (compacted) => {
      const { claudeHome, handTo, conversations, conversationId, sessionsDir } = createWorld()
      const { path: rollout = '' } = await handTo('codex')
      const plan = () => conversations.planHandoff({ conversationId, to: 'claude' })
      const work = (from: number, to: number, chars: number) => {
        for (let turn = from; turn < to; turn++) addCodexTurn(rollout, `в${turn}`, `о${turn}${'.'.repeat(chars)}`)
      }
      work(2, 12, 140_000)
      expect(await plan()).toMatchObject({ truncated: false, messages: 22 })
      if (compacted) appendRecords(rollout, { type: 'compacted', payload: { message: '', replacement_history: [] } })
      work(12, 16, 40_000)
      const lost = compacted ? '23 сообщения' : '19 сообщений'
      expect((await plan()).losses).toEqual([`не поместилось в бюджет переноса — ${lost}`])

      const copy = await conversations.transferCopy({ conversationId, to: 'claude', cwd: PROJECT })
      const { path = '', sessionId = '' } = await handTo('claude')
      const transcript = join(sessionsDir, conversationId, 'transcript.md')
      for (const written of [copy.path, path]) {
        expect(spokenTexts(written!).find(isHandshake)).toContain(transcript)
      }
      expect(bytesOf(transcript)[0]).toMatch(/в1.*в8.*в15/s)
      expect(said(path).length).toBeLessThan(300_000)
      const latest = said(path).replaceAll('.', '')
      expect(latest).toMatch(/в12 о12 в13 о13 в14 о14 в15 о15$/)
      expect(latest).not.toContain('в8')

      claudeTranscript(claudeHome, PROJECT, sessionId).add(...claudeTurn('в16', 'о16'))
      expect(await handTo('codex')).toMatchObject({ path: rollout, messages: 2 })
      addCodexTurn(rollout, 'в17', 'о17')
      expect((await handTo('claude')).path).toBe(path)
      expect(said(path).replaceAll('.', '')).toBe(`${latest} в16 о16 в17 о17`)
    },
  )

  test('is refused when switched off, without a source, and while another live pane holds it', async () => {
    const { handTo, conversations, options, livePanes, claude } = createWorld()
    expect(await conversations.handoff({ to: 'codex' })).toMatchObject({ code: 'no-source' })
    expect((await conversations.handoff({ to: 'codex', withoutHistory: true })).patch).toEqual({
      agent: 'codex',
      resume: false,
    })
    await handTo('claude', { paneId: 'p1' })
    livePanes.add('p1')
    expect(await handTo('codex', { paneId: 'p2' })).toMatchObject({ code: 'busy' })
    livePanes.clear()
    rmSync(claude.path)
    expect(await handTo('codex', { paneId: 'p2' })).toMatchObject({ error: 'Файл исходной сессии не найден на диске.' })
    options.enabled = false
    expect(await handTo('codex')).toMatchObject({ code: 'unsupported' })
  })

  test('stops at a history that was rewritten; a continuation takes it and names the whole', async () => {
    const { claude, handTo, sessionsDir, conversationId } = createWorld()
    await handTo('codex')
    await handTo('claude')
    claude.addAfter(null, claudeTurn('иначе', 'Лимит исчерпан'))
    await expect(handTo('codex')).rejects.toThrow('История CLI изменилась')
    const { path = '' } = await handTo('codex', { fork: true, purpose: 'continue', reason: { kind: 'limit' } })
    const transcript = join(sessionsDir, conversationId, 'transcript.md')
    expect(spokenTexts(path)).toEqual([expect.stringContaining(transcript), 'иначе'])
    expect(bytesOf(transcript)[0]).toMatch(/в1.*иначе/s)
  })

  test('takes a history that was rewritten along as a branch, when asked to', async () => {
    const { claude, handTo, conversations, conversationId } = createWorld()
    await handTo('opencode')
    const { path: rollout = '' } = await handTo('codex')
    addCodexTurn(rollout, 'в2', 'о2')
    await handTo('claude')
    claude.addAfter(null, claudeTurn('иначе', 'да'))
    expect(await conversations.planHandoff({ conversationId, to: 'codex' })).toMatchObject({ rewritten: true })
    const before = bytesOf(claude.path, rollout)
    const moved = await handTo('codex', { asBranch: true })
    expect([said(moved.path), moved.link?.title, moved.link?.links.length]).toEqual(['иначе да', 'в1 (ветка)', 2])
    expect(bytesOf(claude.path, rollout)).toEqual(before)
    const rest = await conversations.getLink(conversationId)
    expect(rest?.head, 'the session with the most of the old history').toMatchObject({ provider: 'codex' })
    expect(said((await handTo('claude')).path)).toBe('в1 о1 в2 о2')
  })

  test('loses nothing to a compaction in a session that was empty when it was made', async () => {
    const { opencode, conversations, claudeHome } = createWorld()
    const note = messageOf('n', 'system', { type: 'system_note', channel: 'env', text: 'linux' })
    const from = { provider: 'opencode', sessionId: 'ses_1' } as const
    opencode.sessions.set(from.sessionId, [{ ...note, origin: from }])
    const { sessionId, conversationId } = await conversations.handoff({ from, to: 'claude', cwd: PROJECT })
    const { path, add, addAfter } = claudeTranscript(claudeHome, PROJECT, sessionId)
    const logicalParentUuid = add(...claudeTurn('в1', 'о1'))
    appendRecords(path, { type: 'system', subtype: 'compact_boundary', uuid: 'c', logicalParentUuid })
    const summary = 'This session is being continued from a previous conversation'
    addAfter('c', [{ type: 'user', content: summary, isCompactSummary: true }, ...claudeTurn('в2', 'о2')])
    const { path: rollout = '' } = await conversations.handoff({ conversationId, to: 'codex' })
    expect(spokenTexts(rollout).slice(1)).toEqual(['в1', 'о1', summary, 'в2', 'о2'])
  })

  test('knows a session again whose history was summed up after a move in which nothing was said', async () => {
    const { claude, handTo } = createWorld()
    await handTo('codex')
    await handTo('claude')
    const logicalParentUuid = claude.add(...claudeTurn('в2', 'о2'))
    appendRecords(claude.path, { type: 'system', subtype: 'compact_boundary', uuid: 'c', logicalParentUuid })
    const summary = 'This session is being continued from a previous conversation'
    claude.addAfter('c', [{ type: 'user', content: summary, isCompactSummary: true }, ...claudeTurn('в3', 'о3')])
    expect(said((await handTo('codex')).path)).toBe(`в1 о1 в2 о2 ${summary} в3 о3`)
  })

  test('knows a session again of which the user has summed up only the end since the last move', async () => {
    const { claude, handTo } = createWorld()
    claude.add(...claudeTurn('в2', 'о2'))
    await handTo('codex')
    await handTo('claude')
    const uuids = readFileSync(claude.path, 'utf8')
      .match(/(?<="uuid":")[^"]+/g)!
      .slice(0, 2)
    const compactMetadata = { preservedMessages: { anchorUuid: 'c', uuids } }
    const boundary = { type: 'system', subtype: 'compact_boundary', uuid: 'c', logicalParentUuid: uuids[1] }
    appendRecords(claude.path, { ...boundary, compactMetadata })
    const summary = 'This session is being continued from a previous conversation'
    claude.addAfter('c', [{ type: 'user', content: summary, isCompactSummary: true }, ...claudeTurn('в3', 'о3')])
    expect(said((await handTo('codex')).path)).toBe(`в1 о1 в2 о2 ${summary} в3 о3`)
  })

  test('does without a stored copy that is damaged', async () => {
    const { handTo, opencode, sessionsDir, conversationId } = createWorld()
    await handTo('codex')
    appendFileSync(join(sessionsDir, conversationId, 'canon.jsonl'), '{\n')
    const { warnings, sessionId } = await handTo('opencode')
    expect(warnings).toEqual(['сайдкар неполон (битые строки), история перечитана из нативного стора'])
    expect(withoutNotes(opencode.textsOf(sessionId))).toBe('в1 о1')
  })
})

test('a plan tells the losses and stores nothing', async () => {
  const { claude, conversations, options, conversationId } = createWorld()
  for (let turn = 0; turn < 10; turn++) claude.add(...claudeTool('ls', 'я'.repeat(5000)))
  options.maxCarryMessages = 20
  const plan = (to: 'codex' | 'opencode') => conversations.planHandoff({ to, from: claude.from })
  const { size } = statSync(claude.path)
  expect(await plan('codex')).toMatchObject({ ok: true, messages: 22, bytes: size, toolPairs: 10, truncated: false })
  expect(await plan('opencode')).toMatchObject({
    truncated: true,
    losses: ['вызовы инструментов станут текстом — 9 пар', 'не поместилось в бюджет переноса — 2 сообщения'],
  })
  expect(await conversations.getLink(conversationId)).toBeNull()
  rmSync(claude.path)
  expect((await plan('codex')).error).toMatch(/^Файла этой сессии ещё нет/)
})

test('a program whose models take less gets only the latest, since it could not go on from the whole', async () => {
  const { claude, conversations } = createWorld()
  for (let turn = 2; turn < 12; turn++) claude.add(...claudeTurn(`в${turn}`, 'о'.repeat(40_000)))
  const losses = async (to: 'codex' | 'opencode') =>
    (await conversations.planHandoff({ to, from: claude.from })).losses?.join()
  expect([await losses('codex'), await losses('opencode')]).toEqual(['', expect.stringMatching(/^не поместилось/)])
})

test('a copy is a conversation of its own, also within one program', async () => {
  const { claude, conversations, conversationId, handTo } = createWorld()
  await handTo('claude', { paneId: 'p1' })
  const before = bytesOf(claude.path)
  const copy = await conversations.transferCopy({ conversationId, to: 'claude', paneId: 'p2', cwd: PROJECT })
  expect(copy.link).toMatchObject({ title: 'в1 (копия)', paneId: 'p2', forkedFrom: { conversationId }, links: [{}] })
  expect(spokenTexts(copy.path!)).toEqual([expect.stringContaining('СКОПИРОВАНА'), 'в1', 'о1'])
  expect(await conversations.getLink(conversationId)).toMatchObject({
    paneId: 'p1',
    links: [{ sessionId: claude.sessionId }],
  })
  expect(bytesOf(claude.path)).toEqual(before)
  const onward = await conversations.handoff({ conversationId: copy.conversationId, to: 'codex' })
  expect(said(onward.path)).toBe('в1 о1')
})

describe('a sync', () => {
  async function inTwoPrograms() {
    const world = createWorld()
    const { path: rollout = '' } = await world.handTo('codex')
    return { ...world, rollout, sync: () => world.conversations.syncConversation(world.conversationId) }
  }

  test('does nothing for service lines, and passes a turn on', async () => {
    const world = await inTwoPrograms()
    const { claude, rollout, sync } = world
    reopen(world, rollout)
    const before = bytesOf(claude.path, rollout)
    expect(await sync()).toMatchObject({ ok: true, code: 'nothing' })
    expect(bytesOf(claude.path, rollout)).toEqual(before)
    claude.add(...claudeTurn('в2', 'о2'))
    reopen(world, rollout)
    expect(await sync()).toMatchObject({
      added: 2,
      delivered: [{ provider: 'codex' }],
      link: { head: { provider: 'claude' } },
    })
    expect(said(rollout)).toBe('в1 о1 в2 о2')
    expect(await sync()).toMatchObject({ code: 'nothing' })
    // As a click on its row does.
    expect(await world.handTo('claude')).toMatchObject({ ok: true, sessionId: claude.sessionId, messages: 0 })
  })

  test('writes nowhere when two programs went on', async () => {
    const { claude, rollout, sync } = await inTwoPrograms()
    claude.add(...claudeTurn('здесь', 'да'))
    addCodexTurn(rollout, 'там', 'да')
    const before = bytesOf(claude.path, rollout)
    expect(await sync()).toMatchObject({ code: 'diverged', forkedTo: expect.any(String) })
    expect(bytesOf(claude.path, rollout)).toEqual(before)
  })

  test('catches up a session that lags, but not one that went on without the others', async () => {
    const { claude, rollout, sync, handTo } = await inTwoPrograms()
    addCodexTurn(rollout, 'в2', 'о2')
    await handTo('opencode')
    expect(await sync()).toMatchObject({ ok: true, added: 0 })
    expect(said(claude.path)).toBe('в1 о1 в2 о2')

    addCodexTurn((await handTo('codex')).path!, 'в3', 'о3')
    await handTo('opencode')
    claude.add(...claudeTurn('без третьего', 'да'))
    expect(await sync()).toMatchObject({ code: 'diverged' })
    expect(said(rollout)).toBe('в1 о1 в2 о2 в3 о3')
  })

  test('warns of a target that it must not write, and writes the others', async () => {
    const { claude, rollout, sync, handTo, opencode } = await inTwoPrograms()
    const { sessionId = '' } = await handTo('opencode')
    opencode.say(sessionId, 'user', 'своё')
    claude.add(...claudeTurn('в2', 'о2'))
    const refused = expect.stringMatching(/^opencode: досинк не удался/)
    expect(await sync()).toMatchObject({ ok: true, error: refused, warnings: [refused] })
    expect([said(rollout), opencode.textsOf(sessionId).at(-1)]).toEqual(['в1 о1 в2 о2', 'своё'])
  })

  test('misses no file of a session that is none', async () => {
    const { handTo, conversations, conversationId } = await inTwoPrograms()
    await handTo('opencode')
    expect(await conversations.repairConversation(conversationId)).toMatchObject({ ok: true, warnings: [] })
  })

  test('follows a repair that has found a moved file', async () => {
    const { claude, claudeHome, rollout, conversations, conversationId, handTo } = await inTwoPrograms()
    const repair = () => conversations.repairConversation(conversationId)
    const [content = ''] = bytesOf(claude.path)
    rmSync(claude.path)
    const lost = `claude: сессия ${claude.sessionId} не найдена на диске`
    expect(await repair()).toMatchObject({ error: lost, warnings: [lost] })
    writeFileSync(claude.path, '\0'.repeat(9))
    resetClaudeSessionCache()
    expect(await repair()).toMatchObject({ error: `claude: файл сессии ${claude.sessionId} повреждён` })
    rmSync(claude.path)
    const moved = claudeTranscript(claudeHome, '/home/user/moved', claude.sessionId)
    appendFileSync(moved.path, content)
    moved.add(...claudeTurn('в2', 'о2'))
    resetClaudeSessionCache()
    expect(await repair()).toMatchObject({ ok: true, added: 2 })
    expect(said(rollout)).toBe('в1 о1 в2 о2')
    expect((await handTo('claude')).path).toBe(moved.path)
  })
})
