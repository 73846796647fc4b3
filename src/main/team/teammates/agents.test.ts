import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createSettingsInForce } from '#main/base/platform'
import { createDataFolder } from '#main/programs/chats/testing'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createTeammates, type TeammatesDeps } from './subsystem.ts'

let data: string
beforeEach(() => {
  data = createDataFolder()
})

function startAgents(given: Partial<TeammatesDeps> = {}) {
  const broadcast = vi.fn()
  const removeDependents = vi.fn(async () => {})
  const deps = { userData: data, settings: createSettingsInForce(), shell: { broadcast }, removeDependents, ...given }
  const { requests, registry, on } = createTeammates(deps as unknown as TeammatesDeps)
  const create = (spec: object = {}) => requests['agent:create']({ name: 'Аня', ...spec })
  return { requests, registry, on, create, broadcast, removeDependents }
}

const write = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

test('a card is stored with the defaults for what is missing or wrong, and is there after a restart', async () => {
  const { create, requests } = startAgents()
  const places = [' /a ', '/a', '', 7, '/b']
  const face = { shape: 'star', color: '#AABBCC', eyes: 'wink' }
  const agent = await create({
    name: ` ${'и'.repeat(70)}`,
    places,
    face,
    engine: 'gemini',
    model: 'a b',
    effort: 'max',
  })
  const { id } = agent
  expect(agent).toEqual({
    id: expect.stringMatching(/^ag-[0-9a-f]{8}$/),
    name: 'и'.repeat(60),
    face: { shape: 'round', color: '#aabbcc', eyes: 'wink' },
    engine: 'claude',
    brief: '',
    home: join(data, 'agents', id, 'home'),
    places: ['/a', '/b'],
    effort: 'max',
    access: 'edits',
    memoryBudgetTokens: 4000,
    canMessageAgents: true,
    canRunRoutines: true,
    writeSkills: true,
    createdAt: expect.any(Number),
    updatedAt: agent.createdAt,
  })
  expect(readdirSync(agent.home).sort()).toEqual(['memory', 'skills'])

  const patch = { id: 'x', effort: undefined, pinned: true, face: { eyes: 'happy' }, memoryBudgetTokens: 50_000 }
  const updated = await requests['agent:update'](id, patch)
  expect(updated).toMatchObject({ id, pinned: true, memoryBudgetTokens: 20_000 })
  expect(updated?.face).toEqual({ shape: 'round', color: '#5c8fff', eyes: 'happy' })
  expect(updated).not.toHaveProperty('effort')
  await expect(requests['agent:update'](id, { name: ' ' })).rejects.toThrow('у агента должно быть имя')
  expect(await requests['agent:update']('ag-none', {})).toBeNull()

  // An agent's file that was copied, and one that is damaged: they stay as they are, and hide nothing.
  write(join(data, 'agents', 'copy', 'agent.json'), JSON.stringify(agent))
  write(join(data, 'agents', 'bad', 'agent.json'), '{"id": "bad"')
  expect(await startAgents().requests['agents:list']()).toEqual([updated])
  expect(readFileSync(join(data, 'agents', 'bad', 'agent.json'), 'utf8')).toBe('{"id": "bad"')
})

test("what a teammate has noted in Claude Code's own memory is in his from the next start on", async () => {
  vi.stubEnv('CLAUDE_CONFIG_DIR', join(data, 'claude'))
  const { create } = startAgents()
  const own = await create()
  const elsewhere = await create({ home: join(data, 'project') })
  const noted = ({ home }: { home: string }) =>
    join(data, 'claude/projects', home.replace(/[^A-Za-z0-9]/g, '-'), 'memory/MEMORY.md')
  for (const agent of [own, elsewhere]) write(noted(agent), 'релиз по пятницам')
  write(join(own.home, 'memory/MEMORY.md'), 'своё')
  write(join(own.home, 'memory/Claude Code - memory.md'), 'раньше')
  const { requests } = startAgents()
  await requests['agents:list']()
  const names = ['Claude Code 2 - MEMORY', 'Claude Code - memory', 'MEMORY']
  const notes = names.map((name) => requests['agent:memory-read'](own.id, name))
  expect(await Promise.all(notes)).toEqual(['релиз по пятницам', 'раньше', 'своё'])
  expect([existsSync(noted(own)), existsSync(noted(elsewhere))]).toEqual([false, true])
})

test('a card that cannot be read now is not written over by its backup', async () => {
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  onTestFinished(() => void vi.restoreAllMocks())
  const first = startAgents()
  const { id } = await first.create()
  await first.requests['agent:update'](id, { name: 'Оля' })
  const card = join(data, 'agents', id, 'agent.json')
  rmSync(card)
  mkdirSync(card)
  const { requests } = startAgents()
  expect(await requests['agents:list']()).toMatchObject([{ id, name: 'Аня' }])
  rmSync(card, { recursive: true })
  write(card, 'readable again')
  await expect(requests['agent:update'](id, { name: 'Ира' })).rejects.toThrow('не читается')
  expect(readFileSync(card, 'utf8')).toBe('readable again')
})

test('there are at most a hundred agents', async () => {
  const { create, requests } = startAgents()
  const agents = await Promise.all(Array.from({ length: 100 }, (_, i) => create({ name: `a${i}` })))
  await expect(create()).rejects.toThrow('агентов уже 100 — удалите лишних')
  await requests['agent:delete'](agents[0]!.id)
  await create()
})

test('a removed agent takes its notes along, and leaves the files of the user in the trash', async () => {
  const removeDependents = vi
    .fn(async () => {})
    .mockImplementationOnce(async () => write(join(own.home, 'late.txt'), 'late'))
  const { create, requests } = startAgents({ removeDependents })
  const own = await create()
  const project = join(data, 'project')
  const guest = await create({ home: project })
  write(join(own.home, 'report.txt'), 'report')
  write(join(own.home, 'memory', 'note.md'), 'note')
  write(join(`${own.home}-worktrees`, 'p-1', 'draft.txt'), 'draft')
  write(join(project, 'code.ts'), 'code')

  await requests['agent:delete'](own.id)
  await requests['agent:delete'](guest.id)
  expect(removeDependents).toHaveBeenCalledWith(own.id)
  expect(await requests['agents:list']()).toEqual([])
  expect(readdirSync(join(data, 'agents'))).toEqual([])
  const saved = readdirSync(join(data, 'trash')).flatMap((name) => readdirSync(join(data, 'trash', name)))
  expect(saved.sort()).toEqual(['home-worktrees', 'late.txt', 'report.txt'])
  expect(existsSync(join(project, 'code.ts'))).toBe(true)
})

test.runIf(process.platform === 'linux')('an agent with a file whose name is no UTF-8 can be removed', async () => {
  const { create, requests } = startAgents()
  const { id, home } = await create()
  const name = Buffer.from('\xc4\xd4.doc', 'latin1')
  writeFileSync(Buffer.concat([Buffer.from(`${home}/`), name]), 'договор')
  await requests['agent:delete'](id)
  const [saved = ''] = readdirSync(join(data, 'trash'))
  expect(readdirSync(join(data, 'trash', saved), 'buffer')).toEqual([name])
})

test('an agent whose files cannot all be moved to safety stays, with all that is its own', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const { create, requests, removeDependents } = startAgents()
  const agent = await create()
  const names = ['a.txt', 'b', 'c.txt', 'memory', 'skills']
  for (const name of ['a.txt', 'b/file', 'c.txt']) write(join(agent.home, name), name)
  // Where the second would go there is a folder with something in it.
  write(join(data, 'trash', `agent-${agent.id}-1970-01-01T00-00-00-000Z`, 'b', 'other'), '')
  await expect(requests['agent:delete'](agent.id)).rejects.toThrow(/^Агент не удалён: .*в корзину/)
  expect(removeDependents).not.toHaveBeenCalled()
  expect(await requests['agents:list']()).toEqual([agent])
  expect(readdirSync(agent.home).sort()).toEqual(names)
})

test('a removed agent is not back at the next start, also where files beside its home can’t be moved', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const { create, requests } = startAgents()
  const { id, home } = await create()
  const draft = join(`${home}-worktrees`, 'draft.txt')
  write(draft, 'draft')
  write(join(data, 'trash', `agent-${id}-1970-01-01T00-00-00-000Z`, 'home-worktrees', 'other'), '')
  vi.spyOn(console, 'error').mockReturnValue()
  await requests['agent:delete'](id)
  expect(await startAgents().requests['agents:list']()).toEqual([])
  expect(readFileSync(draft, 'utf8')).toBe('draft')
})

test('an agent gets no new chats while it is removed, and is back when that fails', async () => {
  const removeDependents = vi.fn(async () => {
    expect(await registry.context(agent.id)).toBeUndefined()
    throw new Error('нет места')
  })
  const { create, requests, registry } = startAgents({ removeDependents })
  const agent = await create()
  write(join(agent.home, 'report.txt'), 'report')
  await expect(requests['agent:delete'](agent.id)).rejects.toThrow('нет места')
  expect(await requests['agents:list']()).toEqual([agent])
  expect(readFileSync(join(agent.home, 'report.txt'), 'utf8')).toBe('report')
})

test('notes: those of the agent keep their names, new ones need a plain name', async () => {
  const { create, requests } = startAgents()
  const { id, home } = await create()
  write(join(home, 'memory', 'Сборка, тесты.MD'), 'долго')
  write(join(home, 'memory', 'картинка.png'), '')
  mkdirSync(join(home, 'memory', 'папка.md'))
  await requests['agent:memory-write'](id, 'план.md', 'раз')
  await requests['agent:memory-write'](id, 'план', 'а'.repeat(70_000))
  await requests['agent:memory-write'](id, 'Сборка, тесты', 'быстро')
  const notes = await requests['agent:memory-list'](id)
  expect(notes.map(({ name }) => name).sort()).toEqual(['Сборка, тесты', 'план'])
  expect(await requests['agent:memory-read'](id, 'план')).toHaveLength(65_536)
  expect(readFileSync(join(home, 'memory', 'Сборка, тесты.MD'), 'utf8')).toBe('быстро')
  // Saved again it would lose its end.
  write(join(home, 'memory', 'журнал.md'), 'а'.repeat(65_537))
  await expect(requests['agent:memory-read'](id, 'журнал')).rejects.toThrow('слишком велик')
  writeFileSync(join(home, 'memory', 'журнал.md'), Buffer.from([0xcf, 0xeb, 0xe0, 0xed]))
  await expect(requests['agent:memory-read'](id, 'журнал')).rejects.toThrow('не в UTF-8')
  for (const name of ['../agent', 'a/b', 'con', '..', ' ', 'новая: заметка']) {
    await expect(requests['agent:memory-write'](id, name, '')).rejects.toThrow('недопустимое имя заметки')
  }
  await requests['agent:memory-delete'](id, 'план')
  expect(await requests['agent:memory-read'](id, 'план')).toBe('')
  await expect(requests['agent:memory-list']('ag-none')).rejects.toThrow('агент не найден')
})

test('with the setting off no agent is asked to write skills, and all hear of a change', async () => {
  const settings = createSettingsInForce()
  const { create, registry, on } = startAgents({ settings })
  const writes = async (id: string) => (await registry.context(id))?.agent.writeSkills
  const [willing, unwilling] = [await create(), await create({ writeSkills: false })]
  const changed = vi.fn()
  on('changed', changed)
  settings.adoptSaved({ ...settings.current(), agentsWriteSkills: false })
  const later = await create()
  expect(changed.mock.calls.map(([id]) => id).sort()).toEqual([willing.id, unwilling.id].sort())
  expect([await writes(willing.id), await writes(later.id)]).toEqual([false, false])
  settings.adoptSaved({ ...settings.current(), agentsWriteSkills: true })
  expect([await writes(willing.id), await writes(later.id), await writes(unwilling.id)]).toEqual([true, true, false])
})

test('a chat of the agent begins with its notes, the newest first, and with its skills', async () => {
  const { create, registry, requests } = startAgents()
  const { id, home } = await create()
  await requests['agent:memory-write'](id, 'пустая', ' \n')
  await requests['agent:memory-write'](id, 'старая', 'а')
  await requests['agent:memory-write'](id, 'новая', 'б')
  const past = new Date(statSync(join(home, 'memory', 'новая.md')).mtimeMs - 60_000)
  utimesSync(join(home, 'memory', 'старая.md'), past, past)

  await requests['agent:skill-write'](id, 'release', 'Собери и выложи')
  write(join(home, 'skills', 'review', 'SKILL.md'), '---\nname: Ревью\ndescription: >-\n  Смотрит\n  код\n---\n\nТело')
  write(join(home, 'skills', 'Плохое имя', 'SKILL.md'), 'x')
  await expect(requests['agent:skill-write'](id, '-x', '')).rejects.toThrow('дефисом')
  const context = await registry.context(id)
  expect(context?.memory).toEqual([
    { name: 'новая', text: 'б' },
    { name: 'старая', text: 'а' },
  ])
  expect(context?.skills).toEqual([
    { name: 'release', description: '' },
    { name: 'Ревью', description: 'Смотрит код' },
  ])
  expect(await requests['agent:skill-read'](id, 'release')).toBe(
    '---\nname: release\ndescription: ""\n---\n\nСобери и выложи',
  )
  await requests['agent:skill-delete'](id, 'release')
  expect(await requests['agent:skill-read'](id, 'release')).toBe('')
  // Shown as empty it would be replaced by the next save.
  mkdirSync(join(home, 'skills', 'broken', 'SKILL.md'), { recursive: true })
  await expect(requests['agent:skill-read'](id, 'broken')).rejects.toThrow('Файл не читается: это папка')
  removeFolder(home)
  expect(await requests['agent:skills-list'](id)).toEqual([])
})
