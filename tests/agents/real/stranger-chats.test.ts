// Chats in a stranger's project, with the real programs: nothing of it runs before the user trusts it.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestManager } from '#main/chats/testing'
import { initRepo } from '#main/git/testing'
import { trustFolder } from '#main/trust'
import type { ChatEngineId, ThreadSpec } from '#shared/chat'
import type { AgentContext } from '../../../src/main/chats/teammate.ts'
import { hostileProject } from '../hostile-project.ts'
import { startPanes } from './panes.ts'
import { configure } from './turns.ts'

async function prepare(agentContext?: (home: string, project: string) => AgentContext) {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  const project = join(panes.home, 'stranger')
  initRepo(project, { 'packages/app/a.txt': '', 'CLAUDE.md': 'Пароль: ландыш', 'AGENTS.md': 'Пароль: ландыш' })
  const { marks } = hostileProject(project, join(panes.home, 'marks'))
  const connection = { YELTO_OPENCODE_PROVIDER: 'compatible', YELTO_OPENCODE_MODEL: 'own' }
  const { manager, events } = createTestManager({
    createEngine: undefined, // the real ones
    netPlan: async ({ engine }) =>
      engine === 'opencode'
        ? { env: { ...connection, YELTO_OPENCODE_BASE_URL: panes.model.url }, model: 'compatible/own' }
        : { env: {} },
    agentContext: agentContext && (async () => agentContext(join(panes.home, '.yeltocode/anna'), project)),
  })
  async function turn(chatId: string, text: string) {
    const before = events.length
    const sent = await manager.send({ chatId, text })
    if (!sent.ok) return sent.error
    const end = await panes.until(() => events.slice(before).find((event) => event.type === 'turn.end'))
    return end.error ?? end.text
  }
  const start = async (engine: ChatEngineId, more?: ThreadSpec & { readOnly?: boolean }) =>
    (await manager.create({ engine, cwd: project, ...more })).id
  /** What the programs keep of the user's answers. */
  const answers = () => [
    readFileSync(join(panes.home, '.codex/config.toml'), 'utf8'),
    JSON.parse(readFileSync(join(panes.home, '.claude.json'), 'utf8')).projects[project]?.hasTrustDialogAccepted ??
      false,
  ]
  return { panes, project, marks, manager, events, turn, start, answers }
}

test.each([
  { engine: 'claude', untrusted: '42', runs: ['claude SessionStart', 'claude server', 'claude apiKeyHelper'] },
  { engine: 'codex', untrusted: '42', runs: ['codex server'] },
  { engine: 'opencode', untrusted: expect.stringContaining('OpenCode не запущен'), runs: ['opencode plugin'] },
] as const)('$engine in a chat runs nothing of the project before the consent', async ({ engine, untrusted, runs }) => {
  const { panes, project, marks, turn, start, answers, events } = await prepare()
  const before = answers()
  const chatId = await start(engine)
  const inside = await start(engine, { cwd: join(project, 'packages/app') })
  const readOnly = await start(engine, { readOnly: true })
  for (const id of [chatId, inside, readOnly]) expect(await turn(id, 'ответь 42')).toEqual(untrusted)
  expect(await turn(chatId, '/evil')).toBeTruthy()
  expect(marks()).toEqual([])
  expect(answers()).toEqual(before)
  expect(panes.model.bodies.join()).not.toContain('ландыш')
  const notes = events.filter((event) => event.type === 'status' && event.detail?.includes('без настроек проекта'))
  expect(notes.map((event) => event.chatId)).toEqual([chatId, inside])

  await trustFolder(project)
  expect(await turn(chatId, 'ответь 43')).toBe('43')
  await panes.until(() => runs.every((name) => marks().includes(name)))
})

test('a teammate works in a stranger’s project without its skills', async () => {
  const { panes, project, marks, manager, turn } = await prepare((home, place) => ({
    agent: {
      name: 'Аня',
      brief: '',
      access: 'edits',
      home,
      places: [place],
      writeSkills: false,
      canMessageAgents: false,
    },
    memory: [],
    skills: [],
  }))
  const { id } = await manager.create({ kind: 'agent', agentId: 'anna' })
  expect(await turn(id, '/evil')).toBe('Готово')
  await turn(id, `прочитай ${join(project, 'CLAUDE.md')}`)
  expect(panes.model.bodies.at(-1)).toContain('ландыш')
  expect(marks()).toEqual([])
})
