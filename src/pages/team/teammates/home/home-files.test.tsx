// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { typedIn } from '#pages/model/chats'
import { agentPlace } from '#pages/model/teammates'
import { AgentMemory } from './agent-memory.tsx'
import { AgentSkills } from './agent-skills.tsx'

const notes = new Map<string, string>()
const agentMemoryRead = vi.fn(async (_: string, name: string) => notes.get(name) ?? '')
const agentMemoryWrite = vi.fn(async (_: string, name: string, text: string) => void notes.set(name, text))
const agentSkillWrite = vi.fn(async (_: string, _slug: string, _text: string) => {})
const onChange = vi.fn()

const agent = { id: 'a', memoryBudgetTokens: 4000 }
const row = (name: string) => screen.getByRole('button', { name: new RegExp(`^${name}`) })
const editor = (name: string) => screen.getByRole<HTMLTextAreaElement>('textbox', { name })
/** Lets all that the step leads to happen. */
const click = (element: HTMLElement) => act(async () => void fireEvent.click(element))
const press = (name: string) => click(screen.getByRole('button', { name }))
const type = (element: HTMLElement, value: string) => fireEvent.change(element, { target: { value } })

async function create(label: string, typed: string) {
  const input = screen.getByLabelText(label)
  type(input, typed)
  await act(async () => void fireEvent.keyDown(input, { key: 'Enter' }))
}

beforeEach(() => {
  vi.clearAllMocks()
  notes.clear()
  notes.set('План', 'старый план').set('Люди', 'кто есть кто')
  fakeBridge({
    agentMemoryList: async () => [...notes].map(([name, text]) => ({ name, size: text.length * 400, mtime: 1 })),
    agentMemoryRead,
    agentMemoryWrite,
    agentSkillsList: async () => [],
    agentSkillRead: async () => 'шаги',
    agentSkillWrite,
  })
})

test('a late answer for another note does not end up in the editor', async () => {
  const answers: ((text: string) => void)[] = []
  const answerLater = () => new Promise<string>((resolve) => answers.push(resolve))
  agentMemoryRead.mockImplementationOnce(answerLater).mockImplementationOnce(answerLater)
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('План'))
  await click(row('Люди'))
  await act(async () => answers[1]?.('кто есть кто'))
  await act(async () => answers[0]?.('старый план'))
  expect(editor('Люди').value).toBe('кто есть кто')
})

test('typed text stays when its note is clicked again, and leaves for another only when the user agrees', async () => {
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('План'))
  type(editor('План'), 'новый план')
  await click(row('План'))
  await click(row('Люди'))
  expect(screen.getByText('В открытой заметке есть несохранённые правки. Отбросить их?')).toBeTruthy()
  await press('Отмена')
  expect(editor('План').value).toBe('новый план')
  await press('Сохранить')
  expect([notes.get('План'), onChange.mock.calls.length]).toEqual(['новый план', 1])
  await click(row('Люди'))
  expect(editor('Люди').value).toBe('кто есть кто')
})

test('what was typed and not saved is there again after a look at something else', async () => {
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('План'))
  type(editor('План'), 'длинный новый план')
  await renderPage(<AgentSkills agent={agent} onChange={onChange} />)
  notes.set('План', 'план агента')
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('План'))
  expect(editor('План').value).toBe('длинный новый план')
  await press('Сохранить')
  expect(screen.getByText(/Пока вы правили заметку, она изменилась/)).toBeTruthy()
  await press('Записать')
  await renderPage(<i />)
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  notes.set('План', 'короче')
  await click(row('План'))
  expect(editor('План').value).toBe('короче')
})

test('what was typed into a note called "card" is not taken for the card of the agent', async () => {
  notes.set('card', '')
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('card'))
  type(editor('card'), 'визитка')
  expect(typedIn(agentPlace('a', 'card'))).toBe('')
  await press('Сохранить')
})

test('of a text that is too long nothing disappears unnoticed', async () => {
  agentMemoryWrite.mockImplementationOnce(async (_, name, text) => void notes.set(name, text.slice(0, 5)))
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('План'))
  type(editor('План'), 'новый план')
  await press('Сохранить')
  expect([notes.get('План'), editor('План').value]).toEqual(['новый', 'новый план'])
  expect(screen.getByRole('alert').textContent).toContain('записано только его начало')
  await press('Сохранить')
})

test('what an agent wrote into the note meanwhile is replaced only when the user agrees', async () => {
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await click(row('План'))
  type(editor('План'), 'новый план')
  notes.set('План', 'план агента')
  await press('Сохранить')
  await press('Отмена')
  // It has become too long for the editor.
  agentMemoryRead.mockRejectedValueOnce(new Error('Файл слишком велик'))
  await press('Сохранить')
  await press('Отмена')
  expect([notes.get('План'), editor('План').value]).toEqual(['план агента', 'новый план'])
  await press('Сохранить')
  await press('Записать')
  expect(notes.get('План')).toBe('новый план')
})

test('a skill that got its head when it was saved shows it, and is saved again without a question', async () => {
  let skill = 'шаги'
  fakeBridge({
    agentSkillsList: async () => [{ slug: 'tests', name: 'tests', description: '', path: '' }],
    agentSkillRead: async () => skill,
    agentSkillWrite: async (_: string, _slug: string, text: string) => {
      skill = text.startsWith('---') ? text : `---\n---\n${text}`
    },
  })
  await renderPage(<AgentSkills agent={agent} onChange={onChange} />)
  await click(row('tests'))
  const field = editor('tests/SKILL.md')
  type(field, 'новые шаги')
  await press('Сохранить')
  expect(field.value).toBe('---\n---\nновые шаги')
  type(field, `${field.value}!`)
  await press('Сохранить')
  expect(skill).toBe('---\n---\nновые шаги!')
})

test('a new note that is there already is opened; forbidden signs become hyphens', async () => {
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  await press('Добавить заметку')
  await create('Имя новой заметки', 'план.MD')
  expect([editor('План').value, agentMemoryWrite.mock.calls]).toEqual(['старый план', []])
  await press('Добавить заметку')
  await create('Имя новой заметки', 'вопрос: кто?.md')
  expect(agentMemoryWrite.mock.calls).toEqual([['a', 'вопрос- кто-', '']])
  expect(document.activeElement).toBe(editor('вопрос- кто-'))
})

test('a note that the agent has written meanwhile is opened, not emptied', async () => {
  await renderPage(<AgentMemory agent={agent} onChange={onChange} />)
  notes.set('Сервер', 'порт 8080')
  await press('Добавить заметку')
  await create('Имя новой заметки', 'Сервер')
  expect([editor('Сервер').value, agentMemoryWrite.mock.calls]).toEqual(['порт 8080', []])
})

test('a new skill begins with a template under a tidied name, and a refusal opens nothing', async () => {
  await renderPage(<AgentSkills agent={agent} onChange={onChange} />)
  await press('Новый скилл')
  await create('Имя нового скилла', ' Release  Check! ')
  expect(editor('release-check/SKILL.md').value).toBe('шаги')
  expect(agentSkillWrite.mock.calls[0]?.[2]).toMatch(/^---\nname: release-check\ndescription: .+\n---\n\n1\. /)
  agentSkillWrite.mockRejectedValueOnce(new Error('Имя — только строчные латинские буквы'))
  await press('Новый скилл')
  await create('Имя нового скилла', 'проверка')
  expect(screen.getByRole('alert').textContent).toContain('Имя — только строчные латинские буквы')
  expect(screen.queryByRole('textbox', { name: 'проверка/SKILL.md' })).toBeNull()
})
