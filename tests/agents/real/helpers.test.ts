// An agent's helpers have sessions of their own, which are no conversations of its pane.
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { opencodeScreenStatus } from '#main/programs/harness'
import { opencodeCliMajor } from '#main/programs/sessions'
import { type RealPanes, startPanes } from './panes.ts'
import { configure, OPENCODE } from './turns.ts'

let panes: RealPanes

beforeEach(async () => {
  panes = await startPanes()
  configure(panes)
})
afterEach(() => panes.close())

const boundTo = () => new Set(panes.asked('bindCodexSession').map(({ sessionId }) => sessionId))

test('a look at a helper of Codex leaves its pane in the conversation', async () => {
  panes.spawn({ agent: 'codex' })
  expect(await panes.ready()).toBe(true)
  await panes.submit('вызови spawn_agent {"task_name": "child", "message": "Проверь", "fork_turns": "none"}')
  await panes.until(() => panes.completions().length === 1)
  const [own] = boundTo()
  const shows = (text: string) => panes.until(() => panes.rows().join().includes(text))
  panes.press('\x1b[1;3C')
  await shows('Viewing sub-agent')
  panes.press('\x1b[1;3D')
  await shows('Ask Codex')
  expect([...boundTo()]).toEqual([own])
})

test('Claude Code has finished once its teammates rest, who stay until the end of the session', async () => {
  const env = { CLAUDE_CODE_EXPERIMENTAL_AGENT_TEAMS: '1' }
  panes.write('.claude/settings.json', JSON.stringify({ env, permissions: { allow: ['Bash'] } }))
  Object.assign(panes.settings, { agentStatusHooks: true, claudeCmd: 'claude --permission-mode default' })
  await panes.harness.start[0]?.run() // it installs the hooks
  panes.spawn({ agent: 'claude' })
  await panes.until(() => panes.ready())
  const mate = { name: 'anna', description: 'Проверка', subagent_type: 'general-purpose', prompt: 'выполни sleep 3' }
  await panes.submit(`вызови Agent ${JSON.stringify(mate)}; ответь Поручил`)
  await panes.until(() => panes.completions().length > 0)
  await panes.submit('ответь 42')
  await panes.until(() => panes.completions().length > 1)
  expect(panes.completions()).toEqual(['Готово', '42'])
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'idle'])
})

/** The sessions in the store of OpenCode, each with the one whose agent has begun it. */
function storedSessions(table: string) {
  const store = new Database(join(panes.home, '.local/share/opencode/opencode.db'), { readonly: true })
  const rows = store.prepare(`SELECT id, parent_id AS parent FROM ${table}`).all()
  store.close()
  return rows as { id: string; parent: string | null }[]
}

test.each([
  [1, 'session', 'task', { subagent_type: 'general' }, 'task_id'],
  [2, 'session_v2', 'subagent', { agent: 'general' }, 'sessionID'],
] as const)(
  'OpenCode %i stays in its conversation when it goes on with a helper after a restart',
  async (major, table, tool, kind, field) => {
    const customCommand = OPENCODE[major]
    expect(await opencodeCliMajor(customCommand)).toBe(major)
    const start = async (agentSessionId: string) => {
      panes.spawn({ agent: 'custom', engineId: 'opencode', customCommand, agentSessionId })
      await panes.until(() => opencodeScreenStatus(panes.rows()) === 'idle')
      await panes.until(() => panes.ready())
    }
    const delegate = (more: object) =>
      panes.submit(`вызови ${tool} ${JSON.stringify({ description: 'Проверка', prompt: 'Проверь', ...kind, ...more })}`)
    await start('ses_d4edd229effeUpCpmlBlFeP6hS')
    await delegate({})
    await panes.until(() => panes.completions().length === 1)
    await panes.end()

    const { id, parent } = storedSessions(table).find((session) => session.parent) ?? expect.fail('There is no helper')
    await start(parent!)
    const before = boundTo()
    await delegate({ [field]: id })
    await panes.until(() => panes.completions().length === 2)
    expect(boundTo()).toEqual(before)
    expect(storedSessions(table)).toHaveLength(2)
  },
)
