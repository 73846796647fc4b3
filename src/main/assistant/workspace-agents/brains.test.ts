import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#main/base/timing'
import { type BrainAnswer, STOPPED } from '#main/programs/one-shot'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { WorkspaceBrains } from './brains.ts'
import { AgentRecords } from './records.ts'

/** What Codex is told with a message. `owed`: the answer of a pane that is yet to be retold. */
async function codexHears(
  message: string,
  { installed = ['codex'], stateless = false, log = [] as object[], owed = {} as object },
) {
  const dir = mkdtempSync(join(tmpdir(), 'ws-brains-'))
  onTestFinished(() => removeFolder(dir))
  const bin = join(dir, 'codex')
  writeFileSync(bin, `#!/bin/bash\ncat > ${dir}/heard\n`, { mode: 0o755 })
  writeFileSync(join(dir, 'workspaces.json'), JSON.stringify({ w: { log } }))
  writeFileSync(join(dir, 'unreported.json'), JSON.stringify([{ task: { workspaceId: 'w', ...owed } }]))
  const brains = new WorkspaceBrains({
    dir,
    records: new AgentRecords(dir, systemClock, () => false),
    clock: systemClock,
    settings: () => ({ enabled: true, engine: 'codex', model: '', effort: 'medium' }),
    envForProvider: async () => ({}),
    findEngine: async (name) => (installed.includes(name) ? bin : null),
  })
  await brains.ask('w', message, stateless, new AbortController().signal)
  return readFileSync(join(dir, 'heard'), 'utf8')
}

test.each([
  [['claude', 'codex'], 'claude'],
  [['codex'], 'codex'],
])('with %j installed, a new terminal gets %s unless the user says otherwise', async (installed, usual) => {
  expect(await codexHears('почини вход', { installed, stateless: true })).toContain(`Агент по умолчанию "${usual}"`)
})

test('while a pane works on a long request Codex hears its later steps, and which ones were sent', async () => {
  const text = `почини, вот лог: ${'x'.repeat(3000)}, потом опубликуй`
  const log = [
    { id: 'before', kind: 'user', text: 'давно сделано' },
    { id: 'long', kind: 'user', text },
    { id: 'sent', kind: 'route', title: 'Claude', text: 'почини', state: 'delivered', origin: 'long' },
    { id: 'done', kind: 'user', text: `вот ещё лог: ${'y'.repeat(3000)}` },
    { id: 'given', kind: 'route', title: 'Codex', text: 'вот ещё лог', state: 'delivered', origin: 'done' },
  ]
  const heard = await codexHears('ОТВЕТ ТЕРМИНАЛА', { log, owed: { origin: 'long' } })
  expect(heard).toContain(`- человек: ${text}\n- отправлено в «Claude»: почини\n`)
  expect(heard).not.toContain('давно сделано')
  // Each turn would cost the whole log anew.
  expect(heard).toMatch(/- человек: вот ещё лог: y{600,800}\n.+\ny{600,800}\n/)
})

const GIVEN: BrainAnswer = { ok: true, text: 'Отдал' }

/** Answers how to speak to a workspace's agent. `stored` is its record, and `claude` what Claude Code says. */
function agentOf(claude: (message: string, isResumed: boolean) => BrainAnswer, stored: object = { sessionLength: 0 }) {
  const dir = mkdtempSync(join(tmpdir(), 'ws-brains-'))
  onTestFinished(() => removeFolder(dir))
  const bin = join(dir, 'codex')
  const said = JSON.stringify({ type: 'item.completed', item: { type: 'agent_message', text: 'Отдал' } })
  writeFileSync(bin, `#!/bin/bash\ncat > /dev/null\necho '${said}'\n`, { mode: 0o755 })
  writeFileSync(join(dir, 'workspaces.json'), JSON.stringify({ w: stored }))
  let engine: 'claude' | 'codex' = 'claude'
  const records = new AgentRecords(dir, systemClock, () => false)
  onTestFinished(() => records.flush())
  const brains = new WorkspaceBrains({
    dir,
    records,
    clock: systemClock,
    settings: () => ({ enabled: true, engine, model: '', effort: 'medium' }),
    envForProvider: async () => ({}),
    findEngine: async () => bin,
    makeBrain: ({ session }) => ({
      key: session?.id ?? '',
      alive: false,
      busy: false,
      start: () => true,
      ask: async (message) => claude(message, session?.resume === true),
      close() {},
      kill() {},
    }),
  })
  onTestFinished(() => brains.closeAll())
  return (message: string, by: typeof engine = 'claude') => {
    engine = by
    return brains.ask('w', message, false, new AbortController().signal)
  }
}

test('what was said while Codex thought, Claude Code hears when it thinks again', async () => {
  const heard: string[] = []
  const say = agentOf((message) => {
    heard.push(message)
    return GIVEN
  })
  for (const engine of ['claude', 'codex', 'claude', 'claude'] as const) await say(`ход ${engine}`, engine)
  expect(heard.map((message) => message.includes('ход codex'))).toEqual([false, true, false])
})

test('a session that the model finds too long is replaced by one that begins with what was said', async () => {
  const heard: string[] = []
  const say = agentOf((message, isResumed) => {
    heard.push(message)
    return isResumed ? { ok: false, error: 'Prompt is too long', failure: 'context' } : GIVEN
  })
  await say('раз')
  expect(await say('два')).toEqual(GIVEN)
  expect(heard.at(-1)).toMatch(/раз[\s\S]*два/)
})

test.each<[string, object, boolean[]]>([
  ['a short session goes on', { sessionLength: 1000 }, [false, false]],
  ['a long session is followed by a new one', { sessionLength: 199_999 }, [false, true]],
  ['one that has grown for months, uncounted, is not asked any more', {}, [true, false]],
])('%s', async (_, length, expected) => {
  const begun: boolean[] = []
  const say = agentOf(
    (message, isResumed) => {
      begun.push(!isResumed && message.includes('сказано раньше'))
      return GIVEN
    },
    { sessionId: 's', sessionStarted: true, codexHistory: ['сказано раньше'], ...length },
  )
  expect([await say('раз'), await say('два')]).toEqual([GIVEN, GIVEN])
  expect(begun).toEqual(expected)
})

const HEARD = { sessionId: 's', sessionStarted: true, sessionLength: 10 }

test.each<[string, object, BrainAnswer[]]>([
  ['was stopped', HEARD, [STOPPED]],
  ['has failed, as the first one of all', { sessionLength: 0 }, [{ ok: false, error: 'нет сети' }]],
  ['was cut off by the end of the application', { ...HEARD, isUnanswered: true }, []],
  ['has failed in a renewed session', { sessionLength: 0, codexHistory: ['раз'] }, [{ ok: false, error: 'сбой' }]],
])('a request that %s is void in the next turn, and is not mentioned after that', async (_, stored, failures) => {
  const heard: string[] = []
  const answers = [...failures, GIVEN, GIVEN]
  const say = agentOf((message) => {
    heard.push(message)
    return answers.shift() ?? GIVEN
  }, stored)
  for (const _answer of [...answers]) await say('почини футер')
  const isVoid = heard.map((message) => /^Сообщения выше.+ отменены/.test(message))
  expect(isVoid).toEqual([...failures.map(() => false), true, false])
})
