import { expect, test } from 'vitest'
import { folderAt } from '#main/base/git/testing'
import { refusalOf, type TaskRecord, withoutRules } from '#shared/team/tasks'
import type { TaskService } from './service.ts'
import { type AgentTurn, NO_END, taskInput, taskProject, taskService } from './testing.ts'
import { inspectWorkspace } from './workspace/profile.ts'

const quality = { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 0 }

/** The task goes on in another mode. */
async function writeTests(service: TaskService, id: string) {
  const { events } = await service.get(id)
  const { digest } = await service.modeProfile(id, 'tests')
  await service.changeMode({
    id,
    mode: 'tests',
    instruction: 'Напиши тесты',
    quality,
    autoMerge: true,
    confirmed: true,
    expectedSequence: events.length,
    workspaceConsent: { digest, privateData: false },
  })
}

test.each(['agent', 'plan'] as const)(
  'in the mode %s a finished result stays until something comes of the next message',
  async (mode) => {
    const project = taskProject()
    let turn: AgentTurn = (copy) => void (mode === 'agent' && copy.commit({ 'hello.txt': '' }))
    let hasPlace = true
    const task = taskService(project, (...given) => turn(...given), { hasPlace: () => hasPlace })
    const { service, reaches, until } = task
    const { id } = await service.create(taskInput(project.root, { mode, quality, autoMerge: false }))
    await service.start(id)
    const resultIn = ({ status, result, candidate, checks }: TaskRecord) => ({ status, result, candidate, checks })
    const finished = resultIn(await reaches(id, mode === 'agent' ? 'ready' : 'done'))
    const stands = async () => expect(resultIn(await service.get(id))).toEqual(finished)

    turn = () => {
      throw new Error('Нет связи')
    }
    expect(refusalOf(await service.say(id, 'Раз'))).toBe('Нет связи')
    await stands()
    let stopped: Promise<void> | undefined
    turn = () => {
      stopped = service.stop(id)
      throw new Error('Запуск агента прерван')
    }
    await service.say(id, 'Полтора')
    await stopped
    await stands()
    expect((await service.get(id)).error).toBeUndefined()
    turn = () => NO_END
    expect(refusalOf(await service.say(id, 'Два'))).toBe('')
    await service.stop(id)
    await stands()
    turn = () => ({ status: 'stopped', text: 'Сейчас посмотрю' }) // in the chat
    await service.say(id, 'Три')
    await until(id, ({ status }) => status === finished.status)
    await stands()
    hasPlace = false
    expect(refusalOf(await service.say(id, 'Четыре'))).toBe('')
    await service.stop(id)
    await stands()
    hasPlace = true
    if (mode === 'agent') {
      await service.merge(id)
      expect(project.has('hello.txt')).toBe(true)
      return
    }

    turn = (copy) => {
      copy.write({ 'note.txt': '' })
      return NO_END
    }
    await service.say(id, 'Пять')
    await service.stop(id)
    expect((await service.get(id)).status).toBe('paused')
  },
)

test('what was checked counts no more when the agent was stopped in the midst of a change', async () => {
  const project = taskProject()
  let turns = 0
  const { service, reaches } = taskService(project, (copy) => {
    copy.commit({ [`${++turns}.txt`]: '' })
    return turns > 1 && NO_END
  })
  const { id } = await service.create(taskInput(project.root, { quality, autoMerge: false }))
  await service.start(id)
  await reaches(id, 'ready')
  await service.say(id, 'Ещё')
  await service.stop(id)
  const { status, candidate, checks } = await service.get(id)
  expect([status, candidate, checks]).toEqual(['paused', undefined, undefined])
})

// A team that is stopped stops the same task twice.
test.each([1, 2])('a message that was stopped goes on with its task, over %i stops', async (stops) => {
  const project = taskProject()
  let turn: AgentTurn = (copy) => void copy.commit({ '1.txt': '' })
  const { service, reaches } = taskService(project, (...given) => turn(...given))
  const { id } = await service.create(taskInput(project.root, { quality, autoMerge: false }))
  await service.start(id)
  await reaches(id, 'ready')
  turn = () => NO_END
  await service.say(id, 'Ещё')
  for (let stop = 0; stop < stops; stop++) await service.stop(id)
  turn = (copy) => void copy.commit({ '2.txt': '' })
  await service.resume(id)
  await reaches(id, 'ready')
  await service.merge(id)
  expect(project.has('2.txt')).toBe(true)
})

test('an agent that was cut off hears that it may have done a part already, and with a new order or mode it does not', async () => {
  const project = taskProject()
  const { service, reaches, prompts } = taskService(project, (copy) => {
    copy.commit({ [`${prompts.length}.txt`]: '' })
    return prompts.length % 2 === 1 && { status: 'error', error: 'Нет связи' }
  })
  const { id } = await service.create(taskInput(project.root, { quality, autoMerge: false }))
  await service.start(id)
  for (const message of ['Ещё один пример', undefined]) {
    await reaches(id, 'paused')
    await service.start(id)
    await reaches(id, 'ready')
    if (message) await service.say(id, message)
  }
  await writeTests(service, id)
  await reaches(id, 'queued')
  await service.start(id)
  const heard = prompts.map((prompt) => prompt.includes('first see what is done'))
  expect(heard).toEqual([false, true, false, true, false])
})

test('an agent hears for which chip the user builds until its copy has that in an sdkconfig', async () => {
  const sdkconfig = 'CONFIG_SOC_WIFI_SUPPORTED=y\nCONFIG_IDF_TARGET="esp32s3"\n'
  const hearsIn = async (files: Record<string, string>) => {
    const project = taskProject(files)
    project.write({ sdkconfig })
    const { service, prompts } = taskService(project, (copy) => {
      copy.write({ sdkconfig })
      copy.commit({ 'main.c': `${prompts.length}` })
    })
    const failing = { ...quality, commands: ['exit 1'], maxFixAttempts: 1 }
    const { id } = await service.create(taskInput(project.root, { quality: failing, autoMerge: false }))
    await service.start(id)
    await expect.poll(() => prompts, { timeout: 60_000 }).toHaveLength(2)
    return prompts.map((prompt) => prompt.includes('idf.py set-target esp32s3'))
  }
  expect(await hearsIn({ '.gitignore': 'sdkconfig\n' })).toEqual([true, false])
  expect(await hearsIn({ sdkconfig })).toEqual([false, false])
})

test('an agent hears which of its servers of tools work on the user’s own project', async () => {
  const project = taskProject()
  const { service, prompts } = taskService(project, () => NO_END)
  const idea = { url: 'http://localhost:64342/sse' }
  folderAt(project.home).write({ '.claude.json': JSON.stringify({ mcpServers: { idea, docs: {} } }) })
  const { id } = await service.create(taskInput(project.root, { quality }))
  await service.start(id)
  expect(prompts).toEqual([expect.stringContaining('\n- MCP-серверам idea указана основная папка')])
})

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

/** A task to whose agent the user has written something that it has not got. */
async function withUnheard() {
  const project = taskProject()
  let hasPlace = false
  const task = taskService(project, (copy) => void (copy.has('hello.txt') || copy.commit({ 'hello.txt': '' })), {
    hasPlace: () => hasPlace,
  })
  const { id } = await task.service.create(taskInput(project.root, { quality }))
  await task.service.say(id, 'Только коротко')
  await task.service.stop(id)
  hasPlace = true
  const heard = async () => {
    await task.service.start(id)
    await task.reaches(id, 'done')
    return task.prompts.map((prompt) => withoutRules(prompt).text)
  }
  return { ...task, id, heard }
}

test('a message that the agent has not got reaches it in the next mode', async () => {
  const { service, id, heard } = await withUnheard()
  await writeTests(service, id)
  expect(await heard()).toEqual([
    'Напиши тесты\n\nСообщение пользователя, которого агент ещё не получил:\nТолько коротко',
  ])
})

test('a message that the agent has not got outlives a check, and nothing is merged without it', async () => {
  const { service, id, heard, reaches } = await withUnheard()
  const { workspace } = await service.get(id)
  folderAt(workspace!.worktree).commit({ 'hello.txt': '' })
  await service.check(id)
  await reaches(id, 'ready')
  expect(await heard()).toEqual(['Напиши приветствие\n\nТолько коротко'])
})

test('what the agent has changed outside git, and what nobody has told it to commit, is named with its result', async () => {
  const setup = ['echo SETUP=1 >> .env.test']
  const config = JSON.stringify({ version: 1, copyFiles: ['.env', '.env.test', 'CLAUDE.local.md'], setup })
  const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env*\n*.local.md\n' })
  const skill = '.claude/skills/demo'
  project.write({ '.env': 'A=1\n', '.env.test': 'A=1\n', 'CLAUDE.local.md': 'Раз' })
  project.write({ '.mcp.json': '{}', [`${skill}/SKILL.md`]: 'Раз', '.claude/skills/same/SKILL.md': '' })
  const { service, reaches } = taskService(project, (copy) => {
    // By the user.
    project.write({ 'CLAUDE.local.md': 'Два', 'dist/app.js': 'Раз' })
    copy.write({ '.env': 'A=1\nB=2\n', '.mcp.json': '{"mcpServers":{}}', [`${skill}/SKILL.md`]: 'Два' })
    copy.commit({ 'hello.txt': '' })
    copy.write({ 'intro.mp4': Buffer.alloc(9_000_000), 'prod.env': 'DB_PASSWORD=zimazima', 'dist/app.js': 'Два' })
  })
  const { digest } = await inspectWorkspace(project.root)
  const workspaceConsent = { digest, privateData: true }
  const { id } = await service.create(taskInput(project.root, { quality, workspaceConsent }))
  await reaches(id, 'queued')
  await service.start(id)
  const { events, workspace } = await reaches(id, 'done')
  expect(events.at(-1)?.message).toBe(
    `Результат принят. Push и deploy не выполнялись. Файлы вне Git, изменённые агентом, остались в его копии ${workspace?.worktree}: .mcp.json, ${skill}, .env. Агент не закоммитил, и в результат не вошло: prod.env (похоже на секрет), intro.mp4 (больше 8 МБ). Это осталось в ${workspace?.worktree}.`,
  )
})
