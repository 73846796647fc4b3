import { expect, test } from 'vitest'
import { taskInput, taskProject, taskService } from './testing.ts'

const quality = { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 0 }

test('an answer stays when the next question fails', async () => {
  const project = taskProject()
  let end: object = { text: 'Ответ' }
  const { service, reaches } = taskService(project, () => end)
  const { id } = await service.create(taskInput(project.root, { mode: 'question' }))
  await service.start(id)
  await reaches(id, 'done')
  for (const text of [undefined, 'Сейчас посмотрю']) {
    end = { status: 'error', error: 'Нет связи', text }
    await service.say(id, 'А ещё?')
    expect(await reaches(id, 'paused')).toMatchObject({ result: 'Ответ', error: 'Нет связи' })
  }
})

test('what the agent has changed in skills and servers that are not in git is named with its result', async () => {
  const project = taskProject()
  const skill = '.claude/skills/demo'
  project.write({ '.mcp.json': '{}', [`${skill}/SKILL.md`]: 'Раз', '.claude/skills/same/SKILL.md': '' })
  const { service, reaches } = taskService(project, (copy) => {
    copy.write({ '.mcp.json': '{"mcpServers":{}}', [`${skill}/SKILL.md`]: 'Два' })
    copy.commit({ 'hello.txt': '' })
  })
  const { id } = await service.create(taskInput(project.root, { quality }))
  await service.start(id)
  const { events, workspace } = await reaches(id, 'done')
  expect(events.at(-1)?.message).toBe(
    `Результат принят. Push и deploy не выполнялись. Файлы вне Git, изменённые агентом, остались в его копии ${workspace?.worktree}: .mcp.json, ${skill}.`,
  )
})
