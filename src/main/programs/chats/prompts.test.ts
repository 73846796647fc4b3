import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parseMarkdown } from '#shared/programs/markdown'
import { SlashCommands } from './slash-commands.ts'
import { buildSystemPrompt, estimateTokens, fitMemory } from './system-prompt.ts'
import { createDataFolder, createTestManager } from './testing.ts'

test('memory is taken note by note, and the first that does not fit is cut when enough room is left', () => {
  expect(['abcdefgh', 'пятак', 'a', '🙂🙂🙂', ''].map(estimateTokens)).toEqual([2, 2, 1, 2, 0])
  const costing = (tokens: number) => ({ name: 'note', text: 'x'.repeat((tokens - 5) * 4) })
  expect(fitMemory([600, 500, 50].map(costing), 1000)).toEqual([
    costing(600),
    { name: 'note', text: `${'x'.repeat(1196)}\n…` },
  ])
  expect(fitMemory([900, 300, 50].map(costing), 1000)).toEqual([costing(900)])
})

test("a thread's prompt ends with its folder, an agent's goes on with all that it is and knows", () => {
  const afterRules = (prompt: string) => prompt.split('\n').slice(6).join('\n')
  expect(afterRules(buildSystemPrompt({ kind: 'thread', engine: 'claude', cwd: '/p' }))).toMatch(
    /^Сегодня [\d-]{10}\. Рабочая папка: \/p\n$/,
  )

  const card = { name: 'Аня', brief: ' ', home: '/h', places: [], writeSkills: false, canMessageAgents: false }
  const prompt = buildSystemPrompt({
    kind: 'agent',
    engine: 'codex',
    cwd: '/h',
    agent: { ...card, access: 'full' },
    memory: [{ name: 'вкус', text: '\nчай\n\n' }],
    skills: [{ name: 'релиз', description: 'выпускает' }],
  })
  // Codex has no such tool.
  expect(prompt).not.toContain('AskUserQuestion')
  expect(prompt).toContain('заверши ход вопросом')
  expect(afterRules(prompt).split('\n').slice(1)).toEqual([
    '',
    '# О тебе',
    'Тебя зовут Аня.',
    'Доступ к файлам: полный.',
    'Домашняя папка: /h',
    expect.stringContaining('/h/memory/<имя>.md'),
    '',
    '# Память',
    '## вкус',
    'чай',
    '',
    '# Твои скиллы',
    '- релиз: выпускает',
    expect.stringContaining('SKILL.md в /h/skills'),
    '',
  ])
})

test.each(['claude', 'codex', 'opencode'] as const)(
  '%s hears that its chat draws no diagrams, and names files so that a press opens them',
  (engine) => {
    const prompt = buildSystemPrompt({ kind: 'thread', engine, cwd: '/p' })
    expect(prompt).toContain('не рисует Mermaid')
    expect(JSON.stringify(parseMarkdown(prompt))).toContain('"href":"/полный/путь/Смета за май.xlsx"')
  },
)

test('an agent hears which notes found no room, the oldest first', async () => {
  const home = createDataFolder()
  const card = { name: 'Аня', brief: '', home, places: [], writeSkills: false, canMessageAgents: false }
  const memory = ['новая', 'дневник', 'старая', 'правила'].map((name) => ({ name, text: 'x'.repeat(1100) }))
  const agent = { ...card, access: 'full' as const, memoryBudgetTokens: 500 }
  const { manager, say } = createTestManager({ agentContext: async () => ({ agent, memory, skills: [] }) })
  const { id } = await manager.create({ kind: 'agent', agentId: 'a' })
  const { systemPromptFile, instructions } = (await say(id)).config
  const prompt = readFileSync(systemPromptFile, 'utf8')
  expect(prompt).toMatch(/## новая\nx+\n## дневник\nx+\n…\nЗаметки, .+: правила, старая, дневник\./)
  // What changes by itself is no reason to tell a conversation all the rest anew.
  expect(instructions).toMatchObject({ lasting: expect.not.stringMatching(/Сегодня|xxx|Заметки, которые/), memory })
})

test('an agent that may only read is not told to write anything, nor to end with a plan', () => {
  const card = { name: 'Аня', brief: '', home: '/h', places: [], writeSkills: true, canMessageAgents: false }
  const agent = { ...card, access: 'read' as const }
  expect(buildSystemPrompt({ kind: 'agent', engine: 'claude', cwd: '/h', agent })).not.toMatch(
    /memory|SKILL|заверши ход готовым планом/,
  )
})

test('an analysis on Claude Code is not told to end with a tool that it does not have', () => {
  const chat = { kind: 'thread', engine: 'claude', cwd: '/p' } as const
  expect(buildSystemPrompt(chat)).toContain('ExitPlanMode')
  expect(buildSystemPrompt({ ...chat, readOnly: true })).not.toContain('ExitPlanMode')
})

test('an agent is told the date of the place where its user is', () => {
  onTestFinished(() => void vi.useRealTimers().unstubAllEnvs())
  vi.stubEnv('TZ', 'Asia/Vladivostok')
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-03-01T22:00Z') })
  expect(buildSystemPrompt({ kind: 'thread', engine: 'claude', cwd: '/p' })).toContain('Сегодня 2026-03-02.')
})

function withSkills() {
  const dir = createDataFolder()
  const files = {
    'user/ship': 'Шаги',
    'workspace/ship': 'Свои шаги',
    'user/empty': '',
    'user/big': 'x'.repeat(128_001),
  }
  const skills = [...Object.keys(files), 'user/link'].map((id) => {
    const [, slug = ''] = id.split('/')
    return { id, slug, name: 'Выпуск', description: '', source: join(dir, id.replace('/', '-')) }
  })
  for (const [index, content] of Object.values(files).entries()) writeFileSync(skills[index]!.source, content)
  symlinkSync(join(dir, 'user-ship'), join(dir, 'user-link'))
  const commands = new SlashCommands({ list: async () => skills })
  return { dir, preview: (text: string, engine = 'claude') => commands.preview({ text, engine }) }
}

test('commands become prompts', async () => {
  const { dir, preview } = withSkills()
  expect(await preview('/review', 'gemini')).toMatchObject({
    source: 'Общая команда YeltoCode',
    digest: '7876480048c51eb6dc533076aca559c834afc121727318bbab484b7f8880c80c',
  })
  expect((await preview(' /Plan  раз\nдва ')).text).toMatch(/^Исследуй .*\n\nЗапрос пользователя:\nраз\nдва$/)
  expect(await preview('/skill workspace/ship  версию\n2')).toMatchObject({
    source: join(dir, 'workspace-ship'),
    text: expect.stringMatching(
      /^Пользователь явно выбрал навык Выпуск\. .*\n\nСвои шаги\n\nЗадача пользователя:\nверсию 2$/,
    ),
  })
})

test.each([
  ['/1', 'Некорректная команда'],
  ['plan', 'Некорректная команда'],
  ['/constructor', 'начните со слова'],
  ['/skill ship', 'Навык неоднозначен'],
  ['/skill', 'Выберите установленный'],
  ['/skill empty', 'Навык пустой'],
  ['/skill big', 'Недопустимый файл навыка'],
  ['/skill link', 'Недопустимый файл навыка'],
  ['/skill user/ship', 'Неизвестный движок', 'gemini'],
])('%s is refused: %s', async (text, reason, engine?: string) => {
  await expect(withSkills().preview(text, engine)).rejects.toThrow(reason)
})
