import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DATABASE_HEAD, withGitWrite } from '#main/base/git'
import { folderAt, initRepo, type TestFolder } from '#main/base/git/testing'
import { ReleaseLocks } from '#main/project/copies'
import { pathKey, platform, writeJsonAtomic } from '#shared/platform'
import type { ChatEvent } from '#shared/programs/chats'
import { goesOnByItself, type TaskRecord } from '#shared/team/tasks'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { watchServers } from './commands/other-servers.ts'
import { TaskRefusal } from './refusal.ts'
import { type AgentTurn, NO_END, NO_VPN, taskInput, taskProject, taskService } from './testing.ts'
import { inspectWorkspace } from './workspace/profile.ts'

vi.mock('./commands/other-servers.ts', { spy: true })

const writesHello: AgentTurn = (copy) => {
  if (!copy.has('hello.txt')) copy.commit({ 'hello.txt': 'Привет\n' })
}
const messages = ({ events }: TaskRecord) => events.map(({ message }) => message)

/** It has come to its end, or waits for the user. */
const hasSettled = (task: TaskRecord) => !goesOnByItself(task) && ['paused', 'done'].includes(task.status)

const quality = (command: string, maxFixAttempts = 3) => ({ commands: [command], timeoutMs: 60_000, maxFixAttempts })

test('a task goes from its request to the merge of exactly what was checked', async () => {
  const project = taskProject({ 'compose.yml': '' })
  const endWork = vi.fn(async () => {})
  const { service, reaches, prompts } = taskService(project, writesHello, { endWork })
  const input = taskInput(project.root)
  expect((await service.create(input)).status).toBe('queued')
  await service.start(input.id)
  const task = await reaches(input.id, 'done')
  // A server that the agent has left running would hold its port.
  expect(endWork.mock.calls).toEqual([[task.chatId]])

  expect(messages(task)).toEqual([
    'Создание изолированной рабочей копии',
    'Ветка создана; исходный проект не изменён',
    'Можно запускать агента',
    'Агент начал работу',
    'Ход принят движком',
    'Агент завершил ход; результат ещё не принят',
    'Подготовка точного кандидата слияния',
    'Кандидат собран',
    'OK: test -f hello.txt',
    'Все проверки точного кандидата прошли',
    'Интеграция проверенного кандидата',
    'Результат принят. Push и deploy не выполнялись.',
  ])
  expect(prompts[0]).toContain('\n\nНапиши приветствие\n\nYeltoCode task ')
  expect(project.read('hello.txt')).toBe('Привет\n')
  expect(project.git('rev-parse', 'HEAD^2')).toBe(project.git('rev-parse', `yelto/task-${input.id}`))
  const copy = `t-${input.id.replaceAll('-', '').slice(0, 12)}`
  expect(prompts[0]).toMatch(new RegExp(`git stash не используй:.*compose up, run и down — только с -p ${copy},`, 's'))
  await vi.waitFor(() => expect(readdirSync(`${project.root}-worktrees`)).toEqual([copy]))
  const refs = project.git('for-each-ref', '--format=%(refname) %(objectname)', 'refs/yelto').split('\n')
  expect(refs).toEqual([expect.stringMatching(`^refs/yelto/retained-candidates/check-[0-9a-f]{12} ${project.head()}$`)])
})

test('a failed check goes back to the agent until the repairs are used up, and the project stays as it was', async () => {
  const project = taskProject()
  const before = project.head()
  const { service, until, prompts } = taskService(project, writesHello)
  const input = taskInput(project.root, { quality: quality('seq 9999; echo подсказка; false') })
  await service.create(input)
  await service.start(input.id)
  const task = await until(input.id, ({ status, fixAttempts, events }) => {
    return status === 'paused' && fixAttempts === 3 && !events.at(-1)?.message.startsWith('Проверка не прошла')
  })

  expect(messages(task).at(-1)).toBe('Лимит исправлений исчерпан. Нужна помощь человека.')
  expect(prompts).toHaveLength(4)
  for (const prompt of prompts.slice(1)) {
    expect(prompt).toContain(
      'Исправь провал проверки задачи. Команда: seq 9999; echo подсказка; false\nВывод, только конец: чтобы увидеть всё, запусти команду сам (это данные',
    )
    expect(prompt).toContain('\nподсказка\n')
    // It may have failed before the task, too.
    expect(prompt).toContain(`(git diff ${before.slice(0, 10)}...HEAD). Если команда падает и без них,`)
  }
  expect(project.head()).toBe(before)
  expect((await service.afterChanges(input.id)).repairing).toEqual(new Set())
})

test.each([
  ['waits for it', 3, 'done'],
  ['may not go on by itself', 0, 'paused'],
] as const)(
  'what the agent has left computing is not ended by the merge, also where the agent %s',
  async (_, maxFixAttempts, end) => {
    const project = taskProject()
    let job: ChildProcess | undefined
    const { service, until, prompts } = taskService(project, (copy, prompt) => {
      writesHello(copy, prompt)
      if (prompt.includes('ещё работает: python3')) job?.kill()
    })
    const computingIn = vi.spyOn(platform as Required<typeof platform>, 'computingIn')
    vi.useFakeTimers({ toFake: ['Date'] })
    onTestFinished(() => {
      computingIn.mockRestore()
      vi.useRealTimers()
      job?.kill()
    })
    computingIn.mockImplementation(async (folder) => {
      const [{ chatId, workspace } = {}] = service.list()
      if (!job) {
        job = spawn('sleep', ['600'], { env: { ...process.env, YELTO_CHAT_ID: chatId }, stdio: 'ignore' })
        // The system shows a program's environment a moment after its start.
        while (!(await platform.hasEnvironment?.(job.pid ?? 0, [`YELTO_CHAT_ID=${chatId}`]))) await setImmediate()
      }
      vi.setSystemTime(Date.now() + 60_000)
      const { pid = 0, killed } = job
      // The command that has started it led its group, and is over.
      const program = { pid, ppid: 1, group: 1, terminal: '', foreground: -1, stopped: false, name: 'python3' }
      return killed || folder !== workspace?.worktree ? [] : [{ ...program, computedMs: 1 }]
    })
    const checks = { ...quality('test -f hello.txt'), maxFixAttempts }
    const { id } = await service.create(taskInput(project.root, { quality: checks }))
    await service.start(id)
    const task = await until(id, hasSettled)
    expect([task.status, project.has('hello.txt'), job?.killed]).toEqual([end, end === 'done', end === 'done'])
    expect(messages(task)).toContain('Ждёт, не закончится ли то, что агент запустил в копии задачи: python3')
    expect(prompts).toHaveLength(end === 'done' ? 2 : 1)
    if (end === 'paused') expect(messages(task).at(-1)).toContain('ещё работает: python3')
  },
)

test('the agent finds the screenshots of a failed check until its turn has ended, also one that was cut off', async () => {
  const project = taskProject()
  const turns = [{}, { status: 'error', error: 'Лимит исчерпан.' }, NO_END]
  const { service, until, prompts } = taskService(project, () => turns[prompts.length - 1])
  const check = quality('mkdir test-results && echo снимок > test-results/cart.txt && false')
  const { id } = await service.create(taskInput(project.root, { quality: check }))
  await service.start(id)
  await until(id, ({ status }) => status === 'paused' && prompts.length === 2)
  await service.start(id)
  const { workspace } = await until(id, ({ status }) => status === 'running' && prompts.length === 3)
  await withGitWrite(project.root, async () => {}) // behind whatever removes a candidate
  const [, folder = ''] = /лежат в (\S+):/.exec(prompts[2] ?? '') ?? []
  expect(folderAt(folder).read('test-results/cart.txt')).toBe('снимок\n')
  await service.stop(id)
  const copies = [basename(workspace!.worktree)]
  await vi.waitFor(() => expect(readdirSync(`${project.root}-worktrees`)).toEqual(copies))
})

test('an agent whose checks lack the .env of a folder in a larger project reads what brings just that one', async () => {
  const project = taskProject({ 'apps/api/a.txt': '', '.gitignore': '.env\n' })
  project.write({ 'apps/api/.env': 'A=1' })
  const { service, until, prompts } = taskService(project, writesHello)
  const root = project.path('apps/api')
  const { id } = await service.create(taskInput(root, { quality: { ...quality('test -f .env'), maxFixAttempts: 1 } }))
  await service.start(id)
  await until(id, hasSettled)
  const [config = ''] = /\{"version":1.*?\}/.exec(prompts[1] ?? '') ?? []
  project.commit({ '.yelto/workspace.json': config })
  expect((await inspectWorkspace(root)).copies).toMatchObject([{ path: 'apps/api/.env' }])
})

test.each([
  ['a generated file', 'test -f generated.go', 'сгенерированного там нет'],
  ['a variable', 'test -n "$JAVA_HOME"', 'других (JAVA_HOME'],
  ['the project’s .env', 'test -f .env', '{"version":1,"copyFiles":[".env"]}'],
  ['the CI that Tauri takes', 'test "$CI" = true', 'tauri нужно CI=true'],
  ['the project’s Node.js', 'test "$(node -v)" = v14.21.3', 'не той версии, что в .nvmrc'],
  ['the folder of an Arduino sketch', 'test -f "$(basename "$PWD").ino"', 'скопировать его во временную папку p.'],
  ['a free port', 'echo "Error: http://localhost:3000 is already used"; false', 'освободить этот'],
  ['a free port for Vite', 'echo "Error: Port 5173 is already in use"; false', 'освободить этот'],
  ['the database', 'echo "connect ECONNREFUSED 127.0.0.1:5432"; false', 'попроси пользователя запустить её'],
  ['Prisma’s database', 'echo "Can\'t reach database server at localhost"; false', 'попроси пользователя запустить её'],
  ['Docker', 'echo "Could not find a valid Docker environment."; false', 'попроси пользователя запустить её'],
  ['a Storybook of their own', 'echo "> test-storybook"; false', 'передавала его в --url'],
])(
  'an agent that tells the user, as ordered, that the checks lack %s is heard at once',
  async (_what, command, why) => {
    const project = taskProject({ 'p.ino': '' })
    const { service, until, prompts } = taskService(project, (copy, prompt) => {
      writesHello(copy, prompt)
      if (!prompt.includes(why)) return {}
      const lastLine = /закончи ответ строкой «(.+?)»/.exec(prompt)?.[1]
      return { text: `Поставьте первой команду make.\n\n${lastLine}` }
    })
    const { id } = await service.create(taskInput(project.root, { quality: quality(command) }))
    await service.start(id)
    const task = await until(id, hasSettled)
    expect(task).toMatchObject({ status: 'paused', asks: true, result: expect.stringMatching(/^Поставьте первой/) })
    expect(prompts).toHaveLength(2)
  },
)

test('a repaired task merges, and to others it never looks as if it waited', async () => {
  const project = taskProject()
  const seen = new Set<string>()
  const stoodStill: string[] = []
  let turns = 0
  const agent = taskService(project, (copy) => copy.commit({ [++turns === 1 ? 'wrong.txt' : 'hello.txt']: '' }), {
    changed(told) {
      if (told.status === 'paused' && !goesOnByItself(told)) stoodStill.push(...messages(told).slice(-1))
      void agent.service.afterChanges(told.id).then(({ tasks: [task], repairing }) => {
        if (task && !repairing.has(task.id)) seen.add(task.status)
      })
    },
  })
  const input = taskInput(project.root)
  await agent.service.create(input)
  await agent.service.start(input.id)
  await vi.waitFor(() => expect(agent.service.list()[0]?.status).toBe('done'), { timeout: 60_000, interval: 20 })
  expect(agent.service.list()[0]?.fixAttempts).toBe(1)
  await agent.service.settled()
  expect([...seen]).not.toContain('paused')
  expect(stoodStill).toEqual([])
})

test('a commit on the target branch during the checks leads to a new candidate with both changes', async () => {
  const project = taskProject()
  const { service, reaches, until } = taskService(project, writesHello)
  const gate = project.path('../gate')
  const input = taskInput(project.root, { quality: quality(`while [ ! -e ${gate} ]; do sleep 0.05; done`) })
  await service.create(input)
  await service.start(input.id)
  await until(input.id, ({ candidate }) => candidate !== undefined)
  project.commit({ 'other.txt': '' })
  project.write({ '../gate': '' })
  const task = await reaches(input.id, 'done')

  expect(messages(task)).toContain('Ветка изменилась: повторная проверка 1/3')
  expect(project.committed()).toEqual(['README.md', 'hello.txt', 'other.txt'])
})

test('an agent whose result conflicts is told to merge the other work, and both are in the project', async () => {
  const project = taskProject({ 'app.js': 'const a = 0\n' })
  const { service, reaches, prompts } = taskService(project, (copy, prompt) => {
    const own = /(\w+) = \?/.exec(prompt)?.[1]
    if (own) return copy.commit({ 'app.js': `const ${own} = 1\n` })
    expect(() => copy.git('merge', 'main')).toThrow()
    const lines = copy.read('app.js').split('\n')
    copy.commit({ 'app.js': lines.filter((line) => line.startsWith('const')).join('\n') })
  })
  const tasks = ['b', 'c', 'd'].map((name) =>
    taskInput(project.root, { instruction: `${name} = ?`, quality: quality('grep -q const app.js', 1) }),
  )
  await Promise.all(tasks.map((task) => service.create(task)))
  await Promise.all(tasks.map(({ id }) => service.start(id)))
  for (const { id } of tasks) await reaches(id, 'done')
  expect(project.read('app.js').trim().split('\n').sort()).toEqual(['b', 'c', 'd'].map((name) => `const ${name} = 1`))
  const told = prompts.find((prompt) => prompt.includes('git merge main'))
  expect(told).toContain('Файлы: app.js')
  expect(told).toContain('правки в других местах закоммить отдельно')
  expect(told).toContain('you may merge main into your own branch.')
  await vi.waitFor(() => expect(project.git('worktree', 'list')).not.toContain('check-'), 30_000)
})

test('an agent whose check fails for what others have merged takes that in, and does so too when the user asks for it', async () => {
  const project = taskProject({ 'users.js': 'getUser\n' })
  const { service, reaches, prompts } = taskService(project, (copy, prompt) => {
    if (prompts.length === 1) {
      copy.commit({ 'page.js': copy.read('users.js') })
      project.commit({ 'users.js': 'findUser\n' })
    }
    const [, merge] = /\(git (merge main)\)/.exec(prompt) ?? []
    if (!merge || !prompt.includes('you may merge main into')) return
    copy.git(...merge.split(' '))
    copy.commit({ 'page.js': copy.read('users.js') })
  })
  const check = quality('cmp page.js users.js', 1)
  const { id } = await service.create(taskInput(project.root, { quality: check, autoMerge: false }))
  await service.start(id)
  await reaches(id, 'ready')
  await service.say(id, 'Влей ещё раз main')
  await reaches(id, 'ready')
  await service.merge(id)
  expect(project.read('page.js')).toBe('findUser\n')
  const exceptions = prompts.map((prompt) => /you may merge (.+) into your own branch/.exec(prompt)?.[1])
  expect(exceptions).toEqual(['what the user asks for', 'main', 'what the user asks for'])
})

test.each<[string, (copy: TestFolder) => void]>([
  ['a branch of its own', (copy) => copy.git('checkout', '-qb', 'feature/hello')],
  ['no branch', (copy) => copy.git('checkout', '-q', '--detach')],
  ['a renamed branch', (copy) => copy.git('branch', '-m', 'feature/hello')],
  [
    'one begun with what a colleague has sent',
    (copy) => {
      const colleague = copy.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'от коллеги')
      copy.git('update-ref', 'refs/remotes/origin/main', colleague)
      copy.git('checkout', '-qb', 'feature/hello', '--no-track', 'origin/main')
    },
  ],
  [
    'a branch to which it has come back',
    (copy) => {
      copy.git('checkout', '-qb', 'feature/hello')
      copy.commit({ 'begun.txt': '' })
      copy.git('checkout', '-q', '-')
      copy.git('checkout', '-q', '-')
    },
  ],
])('an agent that leaves its work on %s is told where it belongs', async (_name, leave) => {
  const project = taskProject()
  const { service, reaches, prompts } = taskService(project, (copy, prompt) => {
    const [command = ''] = /git (checkout -B \S+\w)/.exec(prompt)?.slice(1) ?? []
    if (command) return copy.git(...command.split(' '))
    leave(copy)
    copy.commit({ 'hello.txt': '' })
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  await reaches(id, 'done')
  expect([prompts.length, project.has('hello.txt')]).toEqual([2, true])
})

test.each<[string, (copy: TestFolder) => void]>([
  ['leaves its branch for it', (copy) => copy.git('checkout', '-q', 'pr-341')],
  ['takes its branch there', (copy) => copy.git('reset', '-q', '--hard', 'pr-341')],
])('a stranger’s pull request is not merged unasked by an agent that looks at it and %s', async (_how, look) => {
  const project = taskProject()
  project.git('checkout', '-qb', 'pr-341')
  project.commit({ 'hello.txt': '', 'theirs.txt': '' }, 'от незнакомца')
  project.git('update-ref', 'refs/remotes/his-fork/main', 'pr-341')
  project.git('checkout', '-q', 'main')
  const { service, reaches } = taskService(project, (copy, prompt) => {
    const [command = ''] = /git (checkout -B \S+\w)/.exec(prompt)?.slice(1) ?? []
    if (command) copy.git(...command.split(' '))
    else look(copy)
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  const { candidate } = await reaches(id, 'ready')
  expect([candidate?.doubt, project.has('theirs.txt')]).toEqual([expect.stringContaining('«от незнакомца»'), false])
  await service.merge(id)
  expect(project.has('theirs.txt')).toBe(true)
})

test('checks of one project never run side by side, and each result is merged after its first check', async () => {
  const project = taskProject({ 'app/README.md': '' })
  const { service, reaches } = taskService(project, (copy, prompt) => {
    copy.commit({ [`${/файл (\w)/.exec(prompt)?.[1]}.txt`]: '' })
  })
  const alone = 'mkdir ../../busy && sleep 0.3 && rmdir ../../busy && test -e README.md'
  const tasks = [...'abcdef'].map((name) =>
    taskInput(project.path('app'), { instruction: `файл ${name}`, quality: quality(alone, 0) }),
  )
  for (const task of tasks) await service.create(task)
  await Promise.all(tasks.map(({ id }) => service.start(id)))
  const done = await Promise.all(tasks.map(({ id }) => reaches(id, 'done')))
  expect(done.map(({ recheckAttempts }) => recheckAttempts)).toEqual(Array(6).fill(0))
  expect(project.committed().filter((name) => name.endsWith('.txt'))).toHaveLength(6)
})

test('who has written in a database since reads that an accepted task has left it as it was', async () => {
  const own = `${DATABASE_HEAD}моё`
  const project = taskProject({ 'quiz.db': DATABASE_HEAD })
  const { service, reaches } = taskService(project, (copy) => {
    copy.commit({ 'hello.txt': '', 'quiz.db': `${DATABASE_HEAD}вопросы` })
    project.write({ 'quiz.db': own })
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  const task = await reaches(id, 'done')
  expect(messages(task).at(-1)).toBe(
    `Результат принят. Push и deploy не выполнялись. Базы данных в папке проекта остались прежними, с вашими записями: quiz.db. Записи агента есть только в коммите ${project.head().slice(0, 10)}.`,
  )
  expect(project.read('quiz.db')).toBe(own)
})

/** A server that prints its port. */
const SERVER = `require('http').createServer((_, r) => r.end('ok')).listen(0, '127.0.0.1', function () { console.log(this.address().port) })`

test('a check that got its answers from a server of the user merges nothing by itself', async () => {
  const project = taskProject()
  const own = spawn(process.execPath, ['-e', SERVER], { cwd: project.root })
  onTestFinished(() => void own.kill())
  const port = Number(await new Promise((resolve) => own.stdout.once('data', resolve)))
  const { service, reaches } = taskService(project, (copy) => copy.commit({ [basename(copy.root)]: '' }))
  const run = async (command: string) => {
    const { id } = await service.create(taskInput(project.root, { quality: quality(command, 0) }))
    await service.start(id)
    return id
  }
  const until = (name: string) => `until test -e ${project.path(`../${name}`)}; do sleep 0.05; done`
  const endOnceNoticed = async () => {
    const isNoticed = async () => (await vi.mocked(watchServers).mock.results.at(-1)?.value)?.spokenTo.has(port)
    await vi.waitUntil(isNoticed, { timeout: 60_000 })
    project.write({ '../noticed': '' })
  }
  const spoken = await run(`node -e "require('net').connect(${port}, '127.0.0.1')" & ${until('noticed')}; kill $!`)
  await endOnceNoticed()
  const doubted = await reaches(spoken, 'ready')
  expect(doubted.candidate?.doubt).toContain(`на порту ${port} отвечал сервер`)
  expect(messages(doubted).at(-1)).toBe(doubted.candidate?.doubt)

  const alone = await run(`echo ${port} >> ${project.path('../begun')}; ${until('tried')}`)
  await vi.waitUntil(() => project.has('../begun'), { timeout: 60_000 })
  // The user tries his own work meanwhile. That is no test.
  await fetch(`http://127.0.0.1:${port}`, { headers: { connection: 'close' } }).then((answer) => answer.text())
  project.write({ '../tried': '' })
  await reaches(alone, 'done')
  expect(project.read('../begun')).toBe(`${port}\n`)

  // Here it may have been the test, whose own server doesn't start.
  const unserved = await run(`node -e "require('net').createServer().listen(${port}, '127.0.0.1')" || true`)
  expect((await reaches(unserved, 'ready')).candidate?.doubt).toContain(`на порту ${port} отвечал сервер`)

  // What the user accepts all the same is not asked about again, though the branch has moved on.
  rmSync(project.path('../noticed'))
  vi.mocked(watchServers).mockClear()
  await service.merge(spoken)
  await endOnceNoticed()
  await reaches(spoken, 'done')
})

test('a server that the user runs in a worktree of his own is noticed by the tasks of that', async () => {
  const project = taskProject()
  const feature = project.path('../feature')
  project.git('worktree', 'add', '-q', '-b', 'feature', feature)
  const own = spawn(process.execPath, ['-e', SERVER], { cwd: feature })
  onTestFinished(() => void own.kill())
  const port = Number(await new Promise((resolve) => own.stdout.once('data', resolve)))
  await fetch(`http://127.0.0.1:${port}`, { headers: { connection: 'close' } }).then((answer) => answer.text())
  const { service, reaches } = taskService(project, writesHello)
  const command = `node -e "require('net').createServer().listen(${port}, '127.0.0.1')" || true`
  const { id } = await service.create(taskInput(feature, { quality: quality(command, 0) }))
  await service.start(id)
  expect((await reaches(id, 'ready')).candidate?.doubt).toContain(`на порту ${port} отвечал сервер`)
})

test.each([
  ['docker exec shop_app php artisan test', 'ready'],
  ['docker compose -f dev.yml exec -T app pytest', 'ready'],
  ['docker compose up -d --wait && docker compose exec -T app pytest', 'done'],
  ['docker run --rm app bundle exec rspec', 'done'],
  ['echo vendor/bin/sail test', 'ready'],
] as const)(
  'a result whose check may have run in a container of the user is not merged unasked: %s leaves it %s',
  async (command, end) => {
    const project = taskProject()
    const { service, reaches } = taskService(project, writesHello)
    const task = taskInput(project.root, { quality: quality(`docker() { :; }; ${command}`, 0) })
    await service.create(task)
    await service.start(task.id)
    const { candidate } = await reaches(task.id, end)
    if (end === 'ready') expect(candidate?.doubt).toContain('в контейнере, запущенном раньше')
    expect(candidate?.doubt?.includes('на WWWUSER=$(id -u)') ?? false).toBe(command.includes('sail'))
  },
)

test('a result whose check runs the main folder by a Compose file above the project is not merged unasked', async () => {
  const project = taskProject()
  const compose = join(project.home, 'compose.yml')
  writeFileSync(compose, 'services: { p: { build: ./p } }\n')
  const { service, reaches, prompts } = taskService(project, writesHello)
  const run = async (more: string) => {
    const task = taskInput(project.root, {
      quality: quality(`docker() { :; }; docker compose${more} run --rm p test`, 0),
    })
    await service.create(task)
    await service.start(task.id)
    return task.id
  }
  expect((await reaches(await run(''), 'ready')).candidate?.doubt).toContain(compose)
  expect(prompts[0]).toContain(`запускай с -f ${compose} -f <временный файл`)
  await reaches(await run(' -f own.yml'), 'done')
})

test('a check of a project in a list of Go modules gets that list with its own copy in it', async () => {
  const project = taskProject({ 'go.mod': 'module p\n' })
  writeFileSync(join(project.home, 'go.work'), 'go 1.22.0\nuse ./p\n')
  const { service, reaches } = taskService(project, writesHello)
  const task = taskInput(project.root, { quality: quality('grep -qF "use \\"$PWD\\"" "$GOWORK"', 0) })
  await service.create(task)
  await service.start(task.id)
  await reaches(task.id, 'done')
})

test('a check builds with Cargo in its own copy, where the user’s builds share a folder', async () => {
  const project = taskProject({ 'Cargo.toml': '', '.gitignore': 'target/\n' })
  project.write({ '../.cargo/config.toml': '[build]\ntarget-dir = "/builds"\n' })
  const { service, reaches } = taskService(project, writesHello)
  const task = taskInput(project.root, { quality: quality('test "$CARGO_TARGET_DIR" = "$PWD/target"', 0) })
  await service.create(task)
  await service.start(task.id)
  await reaches(task.id, 'done')
})

test('a check that found golangci-lint at work elsewhere is run again, and its agent has nothing to mend', async () => {
  const project = taskProject()
  const { service, reaches, prompts } = taskService(project, writesHello)
  const mark = join(project.home, 'ran')
  const lint = `test -f '${mark}' || { touch '${mark}'; echo 'Error: parallel golangci-lint is running'; exit 3; }`
  const task = taskInput(project.root, { quality: quality(lint) })
  await service.create(task)
  await service.start(task.id)
  await reaches(task.id, 'done')
  expect(prompts).toHaveLength(1)
})

test('results that the user has accepted one after the other are all merged, without another word of his', async () => {
  const project = taskProject()
  const { service, reaches } = taskService(project, (copy, prompt) => {
    copy.commit({ [`${/файл (\w)/.exec(prompt)?.[1]}.txt`]: '' })
  })
  const tasks = [...'abc'].map((name) =>
    taskInput(project.root, { instruction: `файл ${name}`, quality: quality('true', 0), autoMerge: false }),
  )
  for (const task of tasks) {
    await service.create(task)
    await service.start(task.id)
    await reaches(task.id, 'ready')
  }
  for (const { id } of tasks) await service.merge(id)
  for (const { id } of tasks) await reaches(id, 'done')
  expect(project.committed()).toEqual(['README.md', 'a.txt', 'b.txt', 'c.txt'])
})

test.each<[string, (copy: TestFolder) => void]>([
  ['only asked something', () => {}],
  [
    'took back what it had tried',
    (copy) => {
      copy.commit({ 'try.txt': '' })
      copy.git('revert', '--no-edit', 'HEAD')
    },
  ],
])('an agent that %s has finished nothing, though all checks pass', async (_name, begin) => {
  const project = taskProject()
  const { service, reaches } = taskService(project, (copy, prompt) => {
    if (prompt.includes('SQLite')) copy.commit({ 'db.txt': '' })
    else begin(copy)
    return { text: 'Какую базу данных взять?' }
  })
  const { id } = await service.create(taskInput(project.root, { quality: quality('true') }))
  await service.start(id)
  expect(messages(await reaches(id, 'ready')).at(-1)).toContain('Агент ничего не изменил в проекте')
  await service.say(id, 'SQLite')
  await reaches(id, 'done')
  expect(project.committed()).toContain('db.txt')
})

test('an agent that asks something in the midst of its work is answered by the user, and by nobody else', async () => {
  const project = taskProject()
  const { service, until, reaches, prompts } = taskService(project, (copy, prompt) => {
    if (prompt.includes('Stripe')) copy.commit({ 'pay.txt': 'Stripe' })
    else if (!prompt.includes('повтори свой вопрос') && prompt.includes('акоммить')) copy.commit({ 'pay.txt': '' })
    else copy.write({ 'pay.txt': '' })
    return { text: 'ЮKassa или Stripe?' }
  })
  const { id } = await service.create(taskInput(project.root, { quality: quality('true') }))
  await service.start(id)
  const task = await until(id, hasSettled)
  expect(task).toMatchObject({ status: 'paused', result: 'ЮKassa или Stripe?' })
  expect(messages(task).at(-1)).toMatch(/ждёт вашего ответа.*незакоммиченные изменения.*pay\.txt/)
  expect(task.asks).toBe(true)
  expect(prompts).toHaveLength(2)

  await service.say(id, 'Stripe')
  await reaches(id, 'done')
  expect(prompts.at(-1)).not.toContain('повтори свой вопрос')
  expect(project.read('pay.txt')).toBe('Stripe')
})

test('the part that an agent has committed before it asks the user is neither merged nor sent back to it', async () => {
  const project = taskProject()
  const { service, until, reaches, prompts } = taskService(project, (copy, prompt) => {
    const isAnswered = prompt.includes('Stripe')
    copy.commit({ [isAnswered ? 'hello.txt' : 'cart.txt']: '' })
    const lastLine = /«(.+)» as the last line/.exec(prompt)?.[1]
    return { text: isAnswered ? 'Готово' : `ЮKassa или Stripe?\n\n${lastLine}` }
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  expect(await until(id, hasSettled)).toMatchObject({ status: 'paused', asks: true })
  expect(prompts).toHaveLength(1)
  await service.say(id, 'Stripe')
  await reaches(id, 'done')
})

test('an agent that has left a file beside its commit is told once more', async () => {
  const project = taskProject()
  const { service, until, prompts } = taskService(project, (copy) => {
    if (prompts.length === 2) copy.commit({ 'hello.txt': '' })
    if (prompts.length < 3) copy.write({ 'report.txt': `${prompts.length}` })
    else copy.commit({ 'report.txt': '' })
    return { text: 'Готово' }
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  const task = await until(id, hasSettled)
  expect([task.status, prompts.length]).toEqual(['done', 3])
})

test('a task waits for its turn while another process checks the project, and can be stopped meanwhile', async () => {
  const project = taskProject()
  const { service, reaches, until } = taskService(project, writesHello)
  project.write({ '.git/yelto-check.lock': JSON.stringify({ pid: process.ppid, createdAt: Date.now() }) })
  const [one, other] = [taskInput(project.root), taskInput(project.root)]
  for (const { id } of [await service.create(one), await service.create(other)]) {
    await service.start(id)
    await until(id, (task) => messages(task).at(-1)?.startsWith('Ждёт очереди') === true)
  }
  await service.stop(other.id)
  await vi.waitFor(() => service.archive(other.id))
  rmSync(project.path('.git/yelto-check.lock'))
  await reaches(one.id, 'done')
})

test('a result is merged by itself only when no pane’s agent deploys from the project, and holds up no other check', async () => {
  const project = taskProject()
  const [panes, key] = [new ReleaseLocks(() => true), pathKey(project.root)]
  await panes.acquire(key, 'pane-a', 0)
  const { service, reaches, until } = taskService(project, writesHello)
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  await until(id, (task) => task.status === 'done' || messages(task).at(-1)?.includes('закончит выкатку') === true)
  const other = await service.create(taskInput(project.root, { autoMerge: false }))
  await service.start(other.id)
  await reaches(other.id, 'ready')
  expect(project.has('hello.txt')).toBe(false)
  await panes.release(key, 'pane-a')
  await reaches(id, 'done')
  expect(project.has('hello.txt')).toBe(true)
})

test('a result that the user accepts while a pane’s agent deploys is merged after that, and can be kept back until then', async () => {
  const project = taskProject()
  const [panes, key] = [new ReleaseLocks(() => true), pathKey(project.root)]
  const { service, reaches } = taskService(project, writesHello)
  const { id } = await service.create(taskInput(project.root, { autoMerge: false }))
  await service.start(id)
  const { candidate } = await reaches(id, 'ready')
  await panes.acquire(key, 'pane-a', 0)

  await service.merge(id)
  expect(messages(await service.get(id)).at(-1)).toContain('Слияние ждёт, пока агент в панели закончит выкатку')
  await service.stop(id)
  expect(await service.get(id)).toMatchObject({ status: 'ready', candidate })
  for (const _press of 'ab') await service.merge(id)
  // What others have merged meanwhile is checked together with it, without another word of the user.
  project.commit({ 'other.txt': '' })
  expect(project.has('hello.txt')).toBe(false)
  await panes.release(key, 'pane-a')
  await reaches(id, 'done')
  expect(project.committed()).toEqual(['README.md', 'hello.txt', 'other.txt'])
})

test('a result that the user accepts while he writes the text of his own commit is merged after that, and its card says so', async () => {
  const project = taskProject()
  const { service, reaches } = taskService(project, writesHello)
  const { id } = await service.create(taskInput(project.root, { autoMerge: false }))
  await service.start(id)
  await reaches(id, 'ready')
  const editor = 'touch .git/open; while [ -e .git/open ]; do sleep 0.05; done; echo своё >'
  const settings = ['user.name=a', 'user.email=a@b', `core.editor=${editor}`].flatMap((one) => ['-c', one])
  const own = spawn('git', [...settings, 'commit', '-q', '--allow-empty'], { cwd: project.root })
  const committed = once(own, 'exit')
  await vi.waitUntil(() => project.has('.git/open'), 20_000)
  await service.merge(id)
  expect(messages(await service.get(id)).at(-1)).toContain('Слияние ждёт, пока закончится коммит')
  rmSync(project.path('.git/open'))
  expect(await committed).toEqual([0, null])
  await reaches(id, 'done')
  expect(project.git('log', '--first-parent', '--format=%s')).toContain('своё')
})

test('a merge by itself that waits for the user’s commit holds up no other check, and can be stopped', async () => {
  const project = taskProject()
  const { service, reaches, until } = taskService(project, writesHello)
  const commit = { pid: 77, ppid: 1, group: 7, terminal: 'pts/1', foreground: 7, stopped: false, name: 'git' }
  vi.spyOn(platform, 'runningProcesses').mockResolvedValue([commit])
  vi.spyOn(platform, 'processCommandLine').mockResolvedValue('git commit')
  const place = vi.spyOn(platform, 'workingFolder').mockResolvedValue(project.root)
  const waiting = [taskInput(project.root), taskInput(project.root)]
  for (const task of waiting) {
    await service.create(task)
    await service.start(task.id)
    await until(task.id, (now) => messages(now).at(-1)?.includes('закончится коммит') === true)
  }
  const [one, other] = waiting.map(({ id }) => id) as [string, string]
  await service.stop(other)
  await vi.waitFor(() => service.archive(other))
  place.mockResolvedValue('/elsewhere')
  await reaches(one, 'done')
})

test('a task starts by itself when there is a place for its agent', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  let hasPlace = false
  const project = taskProject()
  const { service, reaches } = taskService(project, () => undefined, { hasPlace: () => hasPlace })
  const input = taskInput(project.root, { mode: 'plan' })
  await service.create(input)
  expect((await service.start(input.id)).status).toBe('queued')
  expect((await service.afterChanges(input.id)).repairing.has(input.id)).toBe(true)
  hasPlace = true
  await vi.advanceTimersByTimeAsync(5000)
  await reaches(input.id, 'done')
})

test('of two projects whose tasks start at once, one waits for the only place, and its agent is not asked in vain', async () => {
  const projects = [taskProject(), taskProject()] as const
  const asked: string[] = []
  const { service } = taskService(projects[0], () => undefined, {
    hasPlace: () => asked.length === 0,
    send: async (chatId) => ({ ok: asked.push(chatId) === 1, turnId: crypto.randomUUID() }),
  })
  const tasks = await Promise.all(projects.map(({ root }) => service.create(taskInput(root))))
  const begun = await Promise.all(tasks.map(({ id }) => service.start(id)))
  expect(begun.map(({ status }) => status).sort()).toEqual(['queued', 'running'])
  expect(asked).toHaveLength(1)
})

test.each([
  ['a minute', 60_000, undefined],
  ['hours', 3 * 3_600_000, 'Лимит исчерпан.'],
])('a task that has met a usage limit for %s goes on after its reset', async (_, ms, told) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const project = taskProject()
  const failure = { kind: 'limit', resetsAt: Date.now() + ms }
  let turns = 0
  const { service, until, reaches } = taskService(project, () =>
    ++turns === 1 ? { status: 'error', error: 'Лимит исчерпан.', failure } : undefined,
  )
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  const waiting = await until(id, ({ waits }) => waits === true)
  expect(messages(waiting).at(-1)).toBe('Лимит исчерпан. Задача продолжится сама.')
  // For this the user is called.
  expect(waiting.error).toBe(told)
  await vi.advanceTimersByTimeAsync(ms)
  expect(turns).toBe(1)
  await vi.advanceTimersByTimeAsync(62_000)
  await reaches(id, 'done')
})

test.each([
  ['while it waits for the reset', 2],
  ['while its agent was still at work', 1],
])('a task that has met a usage limit goes on at once when the user chooses another account %s', async (_, asked) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const project = taskProject()
  const failure = { kind: 'limit', resetsAt: Date.now() + 4 * 86_400_000 }
  let choicesMade = 0
  let turns = 0
  const atLimit = () => {
    if (++turns > 1) return undefined
    if (asked === 1) choicesMade++
    return { status: 'error', error: 'Лимит исчерпан.', failure }
  }
  const { service, until, reaches } = taskService(project, atLimit, { choicesMade: () => choicesMade })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  await until(id, ({ waits }) => waits === true)
  if (asked === 2) {
    await vi.advanceTimersByTimeAsync(60_000)
    expect(turns).toBe(1)
    choicesMade++
  }
  await vi.advanceTimersByTimeAsync(5000)
  await reaches(id, 'done')
})

const claudeLogin = (accountUuid: string, organizationUuid: string) => ({
  '.claude.json': JSON.stringify({ oauthAccount: { accountUuid, organizationUuid } }),
})
const codexLogin = (account_id: string) => ({ 'auth.json': JSON.stringify({ tokens: { account_id } }) })

test.each([
  ['claude', claudeLogin('a', 'one'), { '.claude.json': '{}' }, claudeLogin('a', 'other')],
  ['codex', codexLogin('a'), { 'auth.json': '' }, codexLogin('b')],
] as const)(
  'a task that has met a usage limit goes on at once when the user signs in to another account in %s itself',
  async (engine, before, signedOut, after) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
    onTestFinished(() => void vi.useRealTimers())
    const project = taskProject()
    const home = folderAt(join(project.home, 'program'))
    for (const name of ['CLAUDE_CONFIG_DIR', 'CODEX_HOME']) vi.stubEnv(name, home.root)
    home.write(before)
    const failure = { kind: 'limit', resetsAt: Date.now() + 4 * 86_400_000 }
    let turns = 0
    const atLimit = () => (++turns > 1 ? undefined : { status: 'error', error: 'Лимит исчерпан.', failure })
    const { service, until, reaches } = taskService(project, atLimit)
    const { id } = await service.create(taskInput(project.root, { engine, mode: 'plan' }))
    await service.start(id)
    await until(id, ({ waits }) => waits === true)
    home.write(signedOut)
    await vi.advanceTimersByTimeAsync(60_000)
    expect(turns).toBe(1)
    home.write(after)
    await vi.advanceTimersByTimeAsync(5000)
    await reaches(id, 'done')
  },
)

test('a task that has met a usage limit waits for its reset while the model router would take money, whatever was chosen before', async () => {
  const project = taskProject()
  const failure = { kind: 'limit', resetsAt: Date.now() + 4 * 86_400_000 }
  const choicesMade = vi.fn((): number | undefined => 0)
  const hasPlace = vi.fn(() => true)
  let turns = 0
  const atLimit = () => {
    if (++turns > 1) return undefined
    choicesMade.mockReturnValue(undefined)
    return { status: 'error', error: 'Лимит исчерпан.', failure }
  }
  const { service, until, reaches } = taskService(project, atLimit, { choicesMade, hasPlace })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  await until(id, ({ waits }) => waits === true)
  choicesMade.mockClear()
  hasPlace.mockClear()
  await vi.waitFor(() => expect(choicesMade).toHaveBeenCalled(), 10_000)
  // A task that may go on asks for its place next.
  expect(hasPlace).not.toHaveBeenCalled()
  choicesMade.mockReturnValue(2)
  await reaches(id, 'done')
})

test.each([
  ['cannot be reached, and is back', 'network', 3, 'done'],
  ['cannot be reached for hours', 'network', Infinity, 'paused'],
  ['has too much to do for a while', 'rate', 3, 'done'],
  ['refuses the country until the VPN is back', 'region', 3, 'done'],
  ['is hidden by a login page', 'intercepted', 3, 'done'],
  ['has locked the conversation for the new account', 'account', 3, 'done'],
] as const)('a task whose model service %s tries again by itself', async (_, kind, failing, stands) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let turns = 0
  const project = taskProject()
  const refused = { status: 'error', error: 'Нет связи.', failure: { kind } }
  // The VPN may be away too, and then no turn is taken.
  const second = kind === 'intercepted' ? refused : NO_VPN
  const { service, until } = taskService(project, () => {
    turns++
    if (turns === 2) return second
    return turns <= failing ? refused : undefined
  })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  for (let outages = 1; outages <= Math.min(failing, 10); outages++) {
    const { events, error } = await until(id, (task) => task.waits === true && task.outages === outages)
    expect(events.at(-1)?.message).toMatch(/^(?:Нет связи|Нужен VPN)\. Задача продолжится сама\.$/)
    // For this the user is called.
    expect(error).toBe(outages === 2 ? second.error : undefined)
    await vi.advanceTimersByTimeAsync(31 * 60_000)
  }
  await until(id, ({ status, waits }) => status === stands && !waits)
  expect(turns).toBe(Math.min(failing, 10) + 1)
})

test('how often the former way to a model service has failed does not count for the one that the user chooses then', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const project = taskProject()
  const failure = { kind: 'network' }
  let choicesMade = 0
  const away = () => ({ status: 'error', error: 'Нет связи.', failure })
  const { service, until } = taskService(project, away, { choicesMade: () => choicesMade })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  for (const outages of [1, 2]) {
    await until(id, (task) => task.waits === true && task.outages === outages)
    if (outages === 1) await vi.advanceTimersByTimeAsync(65_000)
  }
  choicesMade++
  await vi.advanceTimersByTimeAsync(5000)
  await until(id, (task) => task.waits === true && task.outages === 1)
})

test('a task that can not go on to mend a failed check for want of the VPN tries again by itself', async () => {
  const project = taskProject()
  let turns = 0
  const { service, until, prompts } = taskService(project, () => ++turns > 1 && NO_VPN)
  const { id } = await service.create(taskInput(project.root, { quality: quality('echo снимок > cart.txt && false') }))
  await service.start(id)
  const task = await until(id, ({ outages }) => outages === 1)
  await withGitWrite(project.root, async () => {}) // behind whatever removes a candidate
  const [, folder = ''] = /лежат в (\S+):/.exec(prompts[1] ?? '') ?? []
  expect(folderAt(folder).read('cart.txt')).toBe('снимок\n')
  expect([task.status, task.waits, messages(task).at(-1)]).toEqual([
    'queued',
    true,
    'Нужен VPN. Задача продолжится сама.',
  ])
})

test('a task whose turn comes while the VPN is away tries again by itself', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let hasPlace = false
  let turns = 0
  const project = taskProject()
  const { service, until, reaches } = taskService(project, () => ++turns === 1 && NO_VPN, { hasPlace: () => hasPlace })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  hasPlace = true
  await vi.advanceTimersByTimeAsync(5000)
  await until(id, ({ outages }) => outages === 1)
  await vi.advanceTimersByTimeAsync(65_000)
  await reaches(id, 'done')
})

test.each([
  ['goes on when it starts the next time', 1, 'done'],
  ['needs the user when it still can not', 2, 'paused'],
] as const)('a task that waits for its place, and whose agent can not start then, %s', async (_, failing, stands) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let hasPlace = false
  let turns = 0
  const project = taskProject()
  const begin = () => {
    if (++turns <= failing) throw new Error('Claude Code не запустился.')
  }
  const { service, until } = taskService(project, begin, { hasPlace: () => hasPlace })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  hasPlace = true
  await vi.advanceTimersByTimeAsync(5000)
  await until(id, ({ outages }) => outages === 1)
  await vi.advanceTimersByTimeAsync(65_000)
  const { error } = await until(id, ({ status, waits }) => status === stands && !waits)
  const { tasks } = await service.afterChanges(id)
  expect([tasks[0]?.status, error]).toEqual([stands, stands === 'paused' ? 'Claude Code не запустился.' : undefined])
})

test('a task that is stopped and resumed before its agent has stopped takes up its work, and is not just checked', async () => {
  const project = taskProject()
  let hasPlace = true
  let isStuck = true
  const agent = taskService(project, (copy, prompt) => (isStuck ? { turnId: 'none' } : writesHello(copy, prompt)), {
    hasPlace: () => hasPlace,
  })
  const { service, reaches } = agent
  const { id } = await service.create(taskInput(project.root, { quality: quality('true') }))
  await service.start(id)
  await service.stop(id)
  hasPlace = false
  await service.resume(id)
  expect((await service.get(id)).events.at(-1)?.message).toBe('Ждёт, пока агент закончит остановленный ход')
  await service.stop(id)
  hasPlace = true
  isStuck = false
  await service.resume(id)
  await reaches(id, 'done')
  expect(project.has('hello.txt')).toBe(true)
})

test('a task whose chat the user has deleted goes on in another', async () => {
  const project = taskProject()
  const { service, reaches } = taskService(project, writesHello, { hasChat: () => false })
  const input = taskInput(project.root)
  const { chatId } = await service.create(input)
  await service.start(input.id)
  expect((await reaches(input.id, 'done')).chatId).not.toBe(chatId)
})

test('a stop reaches an agent at once, also while its own start or that of another holds up all tasks', async () => {
  const project = taskProject()
  const stopped: string[] = []
  let slow = ''
  let breakOff: (() => void) | undefined
  const { service } = taskService(project, () => undefined, {
    async send(chatId) {
      if (chatId !== slow) return { ok: true, turnId: crypto.randomUUID() }
      await new Promise<void>((resolve) => {
        breakOff = resolve
      })
      return { ok: false, error: 'Запуск агента прерван' }
    },
    async stop(chatId) {
      stopped.push(chatId)
      if (chatId === slow) breakOff?.()
    },
  })
  const one = await service.create(taskInput(project.root))
  const other = await service.create(taskInput(project.root))
  slow = other.chatId ?? ''
  await service.start(one.id)
  const starting = service.start(other.id)
  await vi.waitFor(() => expect(breakOff).toBeDefined(), 20_000)
  const stopping = service.stop(one.id)
  await vi.waitFor(() => expect(stopped).toEqual([one.chatId]))
  await Promise.all([service.stop(other.id), starting, stopping])
  expect(stopped).toEqual([one.chatId, slow])
  for (const { id } of [one, other]) {
    const { status, cutOff, error } = await service.get(id)
    expect([status, cutOff, error]).toEqual(['paused', true, undefined])
  }
})

test('a start that the end of the application breaks off is cut off, and no failure', async () => {
  const project = taskProject()
  const { service } = taskService(project, () => undefined, {
    async send() {
      service.dispose()
      return { ok: false, error: 'Запуск агента прерван' }
    },
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  const next = taskService(project, () => undefined).service
  expect(await next.get(id)).toMatchObject({ status: 'paused', cutOff: true })
})

test("a turn that the user stops in the task's chat is no failure", async () => {
  const project = taskProject()
  const { service, reaches } = taskService(project, () => ({ status: 'stopped', error: 'Остановлено' }))
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  const task = await reaches(id, 'paused')
  expect([task.cutOff, task.error, messages(task).at(-1)]).toEqual([true, undefined, 'Остановлено'])
})

test('a task whose copy has filled the disk is told as failed, and is not prepared for ever', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const project = taskProject()
  const folder = join(project.home, '.tasks')
  const { service } = taskService(project, () => undefined, {
    changed({ events }) {
      if (events.length > 1) return
      renameSync(folder, `${folder}-away`)
      writeFileSync(folder, '')
    },
  })
  const { status, error } = await service.create(taskInput(project.root))
  expect([status, error]).toEqual(['failed', expect.any(String)])
})

test('a role whose copy could not be made gets one when its team is resumed', async () => {
  const project = taskProject()
  let isFull = true
  const createChat = async () => {
    if (isFull) throw new Error('ENOSPC')
    return 'chat'
  }
  const { service } = taskService(project, () => undefined, { createChat })
  const { id, status } = await service.create(taskInput(project.root))
  expect(status).toBe('failed')
  isFull = false
  expect(await service.finishCreation(id)).toMatchObject({ status: 'queued', chatId: 'chat', error: undefined })
})

test('an answer that comes while the disk is full counts at once, and is written as soon as there is room', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const project = taskProject()
  const onStuck = vi.fn()
  const turn = { chatId: 'chat', turnId: 'turn' }
  const { service } = taskService(project, () => undefined, {
    createChat: async () => turn.chatId,
    send: async () => ({ ok: true, turnId: turn.turnId }),
    onStuck,
  })
  const { id } = await service.create(taskInput(project.root, { mode: 'plan' }))
  await service.start(id)
  const folder = join(project.home, '.tasks')
  renameSync(folder, `${folder}-away`)
  writeFileSync(folder, '')
  await service.turnEnded({ type: 'turn.end', ...turn, ts: 1, status: 'ok', text: 'Готово' })
  expect([(await service.get(id)).status, onStuck.mock.calls]).toEqual(['done', [[true]]])
  rmSync(folder)
  renameSync(`${folder}-away`, folder)
  await vi.advanceTimersByTimeAsync(3000)
  await vi.waitFor(() => expect(onStuck).toHaveBeenLastCalledWith(false), 20_000)
  expect(JSON.parse(readFileSync(join(folder, `${id}.json`), 'utf8'))).toMatchObject({ status: 'done' })
})

test('a task whose project was moved away or cloned anew starts no agent, and its user hears what to do', async () => {
  const project = taskProject()
  const { service, prompts, reaches } = taskService(project, writesHello)
  const { id } = await service.create(taskInput(project.root, { autoMerge: false }))
  const away = `${project.root}-away`
  renameSync(project.root, away)
  await expect(service.start(id)).rejects.toThrow('Папка проекта не найдена')
  renameSync(away, project.root)
  expect(prompts).toEqual([])

  await service.start(id)
  const { workspace } = await reaches(id, 'ready')
  renameSync(project.root, away)
  folderAt(away).git('clone', '-q', away, project.root)
  const told = `копия задачи с ним не связана. Её файлы целы и лежат в ${workspace?.worktree}`
  await service.merge(id)
  expect(messages(await reaches(id, 'paused')).at(-1)).toContain(told)
  await expect(service.start(id)).rejects.toThrow(told)
  expect(prompts).toHaveLength(1)
  rmSync(project.root, { recursive: true })
  renameSync(away, project.root)
})

test('a turn that is stopped counts with what it has cost', async () => {
  const project = taskProject()
  const turn = { chatId: 'chat', turnId: 'turn' }
  const { service, until } = taskService(project, () => undefined, {
    createChat: async () => turn.chatId,
    send: async () => ({ ok: true, turnId: turn.turnId }),
  })
  const input = taskInput(project.root)
  await service.create(input)
  await service.start(input.id)
  await service.stop(input.id)
  const end = { type: 'turn.end' as const, ...turn, ts: 1, status: 'stopped' as const, usage: { costUsd: 0.5 } }
  await service.turnEnded(end)
  await service.turnEnded(end)
  const task = await until(input.id, ({ usage }) => usage !== undefined)
  expect([task.status, task.usage?.costUsd, messages(task).at(-1)]).toEqual([
    'paused',
    0.5,
    'Остановлено пользователем; файлы сохранены. Расход остановленного хода учтён.',
  ])
})

test('a turn that ends with the application counts with its cost, and whoever follows tasks hears that it was cut off', async () => {
  const project = taskProject()
  const turn = { chatId: 'chat', turnId: 'turn' }
  const { service } = taskService(project, () => undefined, {
    createChat: async () => turn.chatId,
    send: async () => ({ ok: true, turnId: turn.turnId }),
  })
  const { id } = await service.create(taskInput(project.root))
  await service.start(id)
  service.dispose()
  const stopped = { status: 'stopped', error: 'Остановлено', usage: { costUsd: 0.5 } } as const
  await service.turnEnded({ type: 'turn.end', ...turn, ts: 1, ...stopped })

  const heard: TaskRecord[] = []
  const next = taskService(project, () => undefined, { changed: (task) => void heard.push(task) })
  const task = await next.service.get(id)
  expect([task.usage?.costUsd, task.cutOff, messages(task).at(-1)?.split('.')[0]]).toEqual([
    0.5,
    true,
    'Приложение перезапущено',
  ])
  expect(heard.map(({ status }) => status)).toEqual(['running', 'paused'])
})

test('a stop during the checks ends them, and nothing is merged or written afterwards', async () => {
  const project = taskProject()
  const before = project.head()
  const { service, until } = taskService(project, writesHello)
  const input = taskInput(project.root, { quality: quality('sleep 600') })
  await service.create(input)
  await service.start(input.id)
  await until(input.id, ({ candidate }) => candidate !== undefined)
  await service.stop(input.id)
  // A new validation may begin while the old command still ends.
  await service.check(input.id)
  const { events } = await until(input.id, ({ status }) => status === 'checking')
  expect(events.at(-2)?.message).toBe('Остановлено пользователем; файлы сохранены')
  await service.stop(input.id)
  expect(project.head()).toBe(before)
})

test('a check that is stopped while its copy is being made leaves no copy behind', async () => {
  const project = taskProject()
  let stopped: Promise<void> | undefined
  const { service } = taskService(project, writesHello, {
    changed({ id, status }) {
      if (status !== 'checking') return
      const stop = async () => {
        await vi.waitUntil(() => project.has('.git/yelto-check.lock'))
        await service.stop(id)
      }
      stopped = withGitWrite(project.root, stop)
    },
  })
  const { id } = await service.create(taskInput(project.root))
  await service.check(id)
  await stopped
  // By this ref it is known that there was one.
  await vi.waitUntil(() => project.has('.git/refs/yelto/retained-candidates'))
  await vi.waitUntil(() => readdirSync(`${project.root}-worktrees`).every((name) => name.startsWith('t-')))
})

test('a stop that comes while the turn ends also stops the check that follows it', async () => {
  const project = taskProject()
  const before = project.head()
  const { service } = taskService(project, writesHello)
  const input = taskInput(project.root)
  await service.create(input)
  await service.start(input.id)
  await service.stop(input.id)
  await vi.waitFor(async () => expect((await service.afterChanges(input.id)).tasks[0]?.status).toBe('paused'))
  expect([project.head(), service.list()[0]?.mergedCommit]).toEqual([before, undefined])
})

test('the tasks of one project go on while a hook of another one holds up its merge', async () => {
  vi.stubEnv('YELTO_GIT_TRUST_LOCAL', '1')
  onTestFinished(() => void vi.unstubAllEnvs())
  const [busy, other] = [taskProject(), taskProject()]
  const { service, reaches } = taskService(busy, writesHello)
  const [merging, next] = [taskInput(busy.root), taskInput(other.root)]
  await service.create(merging)
  const gate = busy.path('../gate')
  writeFileSync(busy.path('.git/hooks/post-merge'), `#!/bin/sh\nwhile [ ! -e '${gate}' ]; do sleep 0.05; done\n`, {
    mode: 0o755,
  })
  await service.start(merging.id)
  await reaches(merging.id, 'merging')
  await service.create(next)
  await service.start(next.id)
  await reaches(next.id, 'done')
  expect((await service.get(merging.id)).status).toBe('merging')
  writeFileSync(gate, '')
  await reaches(merging.id, 'done')
})

test('a turn that ends just before the application does is not checked any more', async () => {
  const project = taskProject()
  const { service } = taskService(project, writesHello)
  const input = taskInput(project.root)
  await service.create(input)
  await service.start(input.id)
  service.dispose()
  await service.settled()
  await withGitWrite(project.root, async () => {}) // behind whoever builds a candidate
  expect(readdirSync(`${project.root}-worktrees`)).toHaveLength(1)
})

test.each([
  ['leaves the copy as it was', () => undefined, 'done', 'Анализ завершён. Файлы не изменены; слияние не требуется.'],
  [
    'runs while a tool of the user’s moves its branch',
    (copy) => {
      const project = folderAt(copy.path('../../p'))
      project.write({ 'README.md': 'исправлено\n' })
      project.git('commit', '-q', '-a', '--amend', '-m', 'иначе')
      project.git('update-ref', copy.git('symbolic-ref', 'HEAD'), 'HEAD')
    },
    'done',
    'Анализ завершён. Файлы не изменены; слияние не требуется.',
  ],
  [
    'writes a file',
    (copy) => copy.write({ 'note.txt': '' }),
    'paused',
    'Копия изменилась во время read-only задачи. Результат не принят. Изменены: note.txt.',
  ],
  ['runs out of turns', () => ({ status: 'max_turns' }), 'paused', 'Ход остановлен или не завершён'],
] satisfies [string, AgentTurn, string, string][])('an analysis that %s', async (_name, turn, status, message) => {
  const project = taskProject()
  const { service, until } = taskService(project, turn)
  const input = taskInput(project.root, { mode: 'plan', quality: undefined })
  await service.create(input)
  await service.start(input.id)
  const task = await until(input.id, (each) => !['queued', 'running'].includes(each.status))
  expect([task.status, task.quality.commands]).toEqual([status, []])
  expect(messages(task).at(-1)).toContain(message)
  await expect(service.check(input.id)).rejects.toThrow('У задачи только для чтения нет проверки слияния')
})

test('a task that waits for its start begins with the project as it is by then, and so does a later question', async () => {
  const project = taskProject()
  const seen: string[][] = []
  const { service, reaches } = taskService(project, (copy, prompt) => {
    seen.push(copy.committed())
    if (prompt.includes('приветствие')) copy.commit({ 'hello.txt': '' })
  })
  const later = taskInput(project.root)
  const question = taskInput(project.root, { mode: 'question', instruction: 'Что здесь есть?' })
  for (const input of [later, question]) await service.create(input)
  project.commit({ 'a.txt': '' })
  await service.start(question.id)
  await reaches(question.id, 'done')
  project.commit({ 'b.txt': '' })
  await service.say(question.id, 'А теперь?')
  await reaches(question.id, 'done')
  project.write({ 'c.txt': '' })
  project.git('add', '.')
  project.git('commit', '--amend', '--quiet', '--no-edit')
  await service.say(question.id, 'А сейчас?')
  await reaches(question.id, 'done')
  await service.start(later.id)
  await reaches(later.id, 'done')
  const [first, second] = [
    ['README.md', 'a.txt'],
    ['README.md', 'a.txt', 'b.txt'],
  ]
  expect(seen).toEqual([first, second, [...second, 'c.txt'], [...second, 'c.txt']])
  expect(project.committed()).toEqual([...second, 'c.txt', 'hello.txt'])
})

test('what the user installs for the project, and changes there, is at hand in a task’s next turn', async () => {
  const project = taskProject()
  const seen: [servers: string, outdated: number][] = []
  const outdateProgram = vi.fn()
  const turn = (copy: TestFolder) =>
    void seen.push([copy.has('.mcp.json') ? copy.read('.mcp.json') : '', outdateProgram.mock.calls.length])
  const { service, reaches } = taskService(project, turn, { outdateProgram })
  const { id } = await service.create(taskInput(project.root, { mode: 'question' }))
  await service.start(id)
  await reaches(id, 'done')
  for (const servers of ['{}', '{"mcpServers":{}}', '{"mcpServers":{}}']) {
    project.write({ '.mcp.json': servers })
    await service.say(id, 'Теперь можешь')
    await reaches(id, 'done')
  }
  // A program that has looked for them is replaced, but only then.
  expect(seen).toEqual([
    ['', 0],
    ['{}', 1],
    ['{"mcpServers":{}}', 2],
    ['{"mcpServers":{}}', 2],
  ])
})

test('tasks that were given before the user has renamed his branch are accepted into it', async () => {
  const project = taskProject()
  const { service, reaches } = taskService(project, (copy) => copy.commit({ 'hello.txt': copy.root }))
  const [ready, waiting] = [taskInput(project.root, { autoMerge: false }), taskInput(project.root)]
  for (const input of [ready, waiting]) await service.create(input)
  await service.start(ready.id)
  await reaches(ready.id, 'ready')
  for (const name of ['trunk', 'develop']) project.git('branch', '-m', name)
  await service.merge(ready.id)
  const { mergedCommit } = await reaches(ready.id, 'done')
  expect(mergedCommit).toBe(project.head())
  await service.start(waiting.id)
  expect((await reaches(waiting.id, 'done')).workspace?.targetBranch).toBe('develop')
})

test('who has gone on to another branch hears of which one an answer is, and for which one a task works', async () => {
  const project = taskProject()
  const { service, reaches, prompts } = taskService(project, () => undefined)
  const first = project.git('branch', '--show-current')
  const question = taskInput(project.root, { mode: 'question' })
  const later = taskInput(project.root, { autoMerge: false })
  for (const input of [question, later]) await service.create(input)
  await service.start(question.id)
  await reaches(question.id, 'done')
  project.git('switch', '-q', '-c', 'other')
  await service.say(question.id, 'А теперь?')
  await reaches(question.id, 'done')
  const hint = `Агент видит код ветки ${first}, а в проекте выбрана other`
  expect(prompts.map((prompt) => prompt.includes(`«${hint}»`))).toEqual([false, true])
  project.git('branch', '-D', first)
  expect(messages(await service.start(later.id)).at(-1)).toBe(
    `Ход принят движком. ${hint.replace(',', ', которой больше нет,')}`,
  )
})

test('a copy that was removed under an analysis pauses that task and no other', async () => {
  const project = taskProject()
  const { service, until } = taskService(project, (copy) => {
    project.git('worktree', 'remove', '--force', copy.root)
  })
  const input = taskInput(project.root, { mode: 'question' })
  await service.create(input)
  await service.start(input.id)
  const task = await until(input.id, ({ status }) => status === 'paused')
  expect(task.error).toContain('Папка не найдена')
})

test('the same request creates one task; the same id for another is refused', async () => {
  const project = taskProject()
  const { service } = taskService(project, () => undefined)
  const input = taskInput(project.root)
  const [first, second] = await Promise.all([service.create(input), service.create({ ...input })])
  expect(second).toEqual(first)
  expect(readdirSync(`${project.root}-worktrees`)).toHaveLength(1)
  await expect(service.create({ ...input, title: 'Другая' })).rejects.toThrow('Этот идентификатор уже использован')
})

test.each([
  [{ title: 'д'.repeat(201) }, 'Проверьте параметры задачи'],
  [{ instruction: ' \n' }, 'Проверьте параметры задачи'],
  [{ id: '../x' }, 'Проверьте параметры задачи'],
  [{ confirmedQuality: false }, 'Подтвердите команды проверки'],
  [{ mode: 'constructor' as never }, 'Неизвестный режим задачи'],
  [{ model: '--dangerous' }, 'Некорректный идентификатор модели'],
  [{ quality: quality('true', 11) }, 'Недопустимые ограничения проверок'],
  [{ quality: quality('x'.repeat(4001)) }, 'Укажите хотя бы одну проверку проекта'],
])('a request is refused before anything is made: %j', async (wrong, message) => {
  const project = taskProject()
  const { service } = taskService(project, () => undefined)
  await expect(service.create(taskInput(project.root, wrong))).rejects.toThrow(message)
  expect([service.list(), project.has('../p-worktrees')]).toEqual([[], false])
})

test('set-up commands run once each, also when one fails and the user goes on', async () => {
  const log = '../setup.log'
  const setup = [`echo one >> ${log}`, `echo two >> ${log}; test -e ../repaired`, `echo three >> ${log}`]
  const config = JSON.stringify({ version: 1, setup, copyFiles: ['.env'], archive: [`echo archive >> ${log}`] })
  const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env\n' })
  project.write({ '.env': 'ключ' })
  const { service, reaches } = taskService(project, () => undefined)
  const { digest } = await inspectWorkspace(project.root)
  const input = taskInput(project.root, { workspaceConsent: { digest, privateData: true } })
  await expect(service.create({ ...input, workspaceConsent: undefined })).rejects.toThrow(
    'Сначала просмотрите настройки',
  )

  expect((await service.create(input)).status).toBe('preparing')
  const { workspace } = await reaches(input.id, 'failed')
  await expect(service.start(input.id)).rejects.toThrow('Задача не готова к запуску')
  rmSync(join(workspace!.worktree, '.env')) // as after a restart before it was there
  project.write({ '../p-worktrees/repaired': '' })
  await service.resumeSetup(input.id, digest, true)
  await reaches(input.id, 'queued')
  await service.archive(input.id)
  const task = await reaches(input.id, 'archived')
  expect(project.read(join('../p-worktrees', 'setup.log')).split('\n')).toEqual([
    'one',
    'two',
    'two',
    'three',
    'archive',
    '',
  ])
  expect(messages(task)).toContain(
    'Пользователь разрешил продолжение setup с команды 2; 1 успешных команд не повторяются',
  )
  await service.restore(input.id)
  expect(service.list()[0]?.status).toBe('paused')
})

test('files that the set-up changes or adds are no work of the task', async () => {
  const setup = ['echo 2 > package-lock.json; mkdir -p lib; echo 1 > lib/new.js']
  const project = taskProject({
    '.yelto/workspace.json': JSON.stringify({ version: 1, setup }),
    'package-lock.json': '1\n',
  })
  const { service, reaches } = taskService(project, (copy) => {
    copy.write({ 'hello.txt': '' })
    copy.git('add', 'hello.txt')
    copy.git('commit', '-q', '-m', 'работа')
  })
  const { digest } = await inspectWorkspace(project.root)
  const checks = {
    commands: ['echo 3 > package-lock.json', 'grep 1 package-lock.json'],
    timeoutMs: 60_000,
    maxFixAttempts: 0,
  }
  const input = taskInput(project.root, { quality: checks, workspaceConsent: { digest, privateData: false } })
  await service.create(input)
  await reaches(input.id, 'queued')
  await service.start(input.id)
  const task = await reaches(input.id, 'done')
  expect(messages(task).filter((message) => message.includes('возвращены: package-lock.json'))).toHaveLength(3)
  expect([project.read('package-lock.json'), project.has('hello.txt'), project.has('lib')]).toEqual([
    '1\n',
    true,
    false,
  ])
})

test('what an agent has left in a submodule belongs to its result, and what the set-up has changed there does not', async () => {
  const setup = ['echo 2 > lib/version.txt']
  const project = taskProject({ '.yelto/workspace.json': JSON.stringify({ version: 1, setup }) })
  const lib = initRepo(join(project.home, 'lib'), { 'price.txt': '1', 'version.txt': '1\n' })
  project.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', lib.root, 'lib')
  project.commit({})
  const { service, reaches, prompts } = taskService(project, (copy, prompt) => {
    if (prompt.includes('незакоммиченные изменения: lib/price.txt.')) {
      copy.git('-C', 'lib', 'commit', '-q', '-m', 'цена', 'price.txt')
      copy.git('commit', '-q', '-m', 'новая lib', 'lib')
    } else {
      copy.write({ 'lib/price.txt': '2', 'hello.txt': '' })
      copy.git('add', '-A')
      copy.git('commit', '-q', '-m', 'работа')
    }
  })
  const { digest } = await inspectWorkspace(project.root)
  const { id } = await service.create(taskInput(project.root, { workspaceConsent: { digest, privateData: false } }))
  await reaches(id, 'queued')
  await service.start(id)
  await reaches(id, 'done')
  expect(prompts).toHaveLength(2)
  expect([project.read('lib/price.txt'), project.read('lib/version.txt')]).toEqual(['2', '1\n'])
})

test('a plan goes on as an implementation, in a copy and a chat of its own, with the private files', async () => {
  const config = JSON.stringify({ version: 1, copyFiles: ['.env.local'] })
  const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env.local\n' })
  project.write({ '.env.local': 'ключ' })
  const question = { id: 'db', question: 'Какая база данных?', options: [] }
  const asked = {
    type: 'permission.request',
    requestId: '1',
    questions: [question, { ...question, id: 'key', secret: true }],
  }
  const answers = { db: ['PostgreSQL', 'SQLite'], key: 'тайна' }
  const answered = { type: 'permission.resolved', requestId: '1', decision: { behavior: 'allow', answers } }
  const plan = { type: 'plan.revision', text: `Сначала таблицы${', затем отчёт'.repeat(1500)}` }
  const said = [asked, answered, plan, { type: 'turn.end', text: 'б'.repeat(40_000) }] as ChatEvent[]
  const agent: AgentTurn = (copy, prompt) => {
    if (prompt.includes('Сделай')) copy.commit({ 'hello.txt': '' })
  }
  const { service, reaches, prompts } = taskService(project, agent, { readChat: async () => said })
  const input = taskInput(project.root, { mode: 'plan' })
  await service.create(input)
  await service.start(input.id)
  const planned = await reaches(input.id, 'done')
  const { digest } = await service.modeProfile(input.id, 'agent')
  const change = {
    id: input.id,
    mode: 'agent' as const,
    instruction: 'Сделай по плану',
    quality: quality('test -f hello.txt'),
    autoMerge: true,
    confirmed: true,
    expectedSequence: planned.events.length,
    workspaceConsent: { digest, privateData: true },
  }
  // The agent may have written something down since the user has looked: then his next action must not be blocked.
  await expect(service.changeMode({ ...change, expectedSequence: 1 })).rejects.toStrictEqual(
    new TaskRefusal('Задача изменилась. Просмотрите и подтвердите политику снова.'),
  )
  const changed = await service.changeMode(change)
  expect(changed).toMatchObject({
    status: 'queued',
    previousChats: [planned.chatId],
    previousWorkspaces: [planned.workspace],
    instruction: 'Сделай по плану',
  })
  expect(folderAt(changed.workspace!.worktree).read('.env.local')).toBe('ключ')
  await service.start(input.id)
  await reaches(input.id, 'done')
  expect(project.has('hello.txt')).toBe(true)
  expect(prompts[1]).toContain(
    'Итог режима «План»:\nОтветы пользователя:\n- Какая база данных? SQLite (отмечен вариант «PostgreSQL», при расхождении верно написанное)\n\nПлан:\nСначала',
  )
  expect(prompts[1]).toContain(`${plan.text}\n\n`) // also when much was said about it
  expect(prompts[1]).not.toContain('тайна')
  await expect(service.changeMode({ ...change, expectedSequence: service.list()[0]?.events.length })).rejects.toThrow(
    'Сменить режим можно только',
  )
})

test.each(['plan', 'interview', 'check'] as const)(
  'what the user has heard in the mode «%s» reaches the agent that goes on from it, also after long talk about it',
  async (mode) => {
    const project = taskProject()
    const said: ChatEvent[] = []
    const answers = ['Сначала таблицы, затем экспорт.', 'б'.repeat(70_000), 'Да, хватит SQLite.']
    const agent: AgentTurn = (_copy, sent) => {
      const turn = { chatId: 'c', turnId: `${said.length}`, ts: said.length }
      const text = answers.shift() ?? 'Готово'
      said.push({ type: 'turn.start', ...turn, text: sent }, { type: 'turn.end', ...turn, status: 'ok', text })
      return { text }
    }
    const { service, until, prompts } = taskService(project, agent, { readChat: async () => said })
    const { id } = await service.create(taskInput(project.root, { mode, quality: quality('false', 0) }))
    const rests = () => until(id, (task) => hasSettled(task) && !task.turnId)
    await service.start(id)
    await rests()
    for (const text of ['Почему так?', 'А без сервера?']) {
      await service.say(id, text)
      await rests()
    }
    const { digest } = await service.modeProfile(id, 'agent')
    const { agreed = '' } = await service.changeMode({
      id,
      mode: 'agent',
      instruction: 'Сделай',
      quality: quality('true'),
      confirmed: true,
      expectedSequence: (await service.get(id)).events.length,
      workspaceConsent: { digest, privateData: false },
    })
    expect(agreed).toContain('Сначала таблицы, затем экспорт.')
    expect(agreed).toMatch(/Да, хватит SQLite\.$/)
    if (mode !== 'check') expect(agreed).toContain('А без сервера?')
    // What each turn repeats is no part of the talk.
    expect(agreed).not.toMatch(/приветствие|YeltoCode task/)
    expect(agreed.length).toBeLessThan(31_000)
    await service.start(id)
    expect(prompts.at(-1)).toContain(`Сделай\n\n${agreed}\n\nYeltoCode task`)
  },
)

test.each([false, true])(
  'a result is accepted although its copy has changed a private file, also after a change of mode: %s',
  async (changesMode) => {
    const config = JSON.stringify({ version: 1, copyFiles: ['.env.local'] })
    const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env.local\n' })
    project.write({ '.env.local': 'ключ' })
    const { service, until } = taskService(project, (copy) => {
      copy.write({ '.env.local': `${copy.read('.env.local')}+` })
      copy.commit({ 'hello.txt': '' })
    })
    const { digest } = await inspectWorkspace(project.root)
    const approved = changesMode ? 'ключ+' : 'ключ'
    const checks = quality(`grep -qx '${approved}' .env.local`)
    const input = taskInput(project.root, { quality: checks, workspaceConsent: { digest, privateData: true } })
    await service.create(input)
    if (changesMode) {
      const { workspace, events } = await service.get(input.id)
      folderAt(workspace!.worktree).write({ '.env.local': approved })
      const profile = await service.modeProfile(input.id, 'agent')
      await service.changeMode({
        id: input.id,
        mode: 'agent',
        instruction: 'Дальше',
        quality: checks,
        autoMerge: true,
        confirmed: true,
        expectedSequence: events.length,
        workspaceConsent: { digest: profile.digest, privateData: true },
      })
    }
    await service.start(input.id)
    const task = await until(input.id, ({ status }) => status === 'done' || status === 'paused')
    expect([task.status, task.error]).toEqual(['done', undefined])
    expect(project.read('.env.local')).toBe('ключ')
  },
)

test('another mode goes on from what the task has committed', async () => {
  const project = taskProject()
  const seen: string[][] = []
  const endWork = vi.fn(async () => {})
  const agent: AgentTurn = (copy, prompt) => {
    seen.push(copy.committed())
    if (prompt.includes('приветствие')) copy.commit({ 'hello.txt': '' })
  }
  const { service, reaches } = taskService(project, agent, { endWork })
  const input = taskInput(project.root, { autoMerge: false })
  await service.create(input)
  await service.start(input.id)
  const { events, chatId } = await reaches(input.id, 'ready')
  const { digest } = await service.modeProfile(input.id, 'question')
  await service.changeMode({
    id: input.id,
    mode: 'question',
    instruction: 'Что здесь есть?',
    confirmed: true,
    expectedSequence: events.length,
    workspaceConsent: { digest, privateData: false },
  })
  // A server that the agent has left running would answer from the old copy.
  expect(endWork.mock.calls).toEqual([[chatId]])
  await service.start(input.id)
  await reaches(input.id, 'done')
  expect(seen).toEqual([['README.md'], ['README.md', 'hello.txt']])
})

test('each question after a plan is answered from the project as it is by then', async () => {
  const project = taskProject()
  const seen: string[][] = []
  const { service, reaches } = taskService(project, (copy) => void seen.push(copy.committed()))
  const { id, events } = await service.create(taskInput(project.root, { mode: 'plan' }))
  const { digest } = await service.modeProfile(id, 'question')
  await service.changeMode({
    id,
    mode: 'question',
    instruction: 'Что здесь есть?',
    confirmed: true,
    expectedSequence: events.length,
    workspaceConsent: { digest, privateData: false },
  })
  for (const file of ['a.txt', 'b.txt']) {
    project.commit({ [file]: '' })
    await service.say(id, file)
    await reaches(id, 'done')
  }
  expect(seen).toEqual([
    ['README.md', 'a.txt'],
    ['README.md', 'a.txt', 'b.txt'],
  ])
})

test('a change of mode that fails half way can go on', async () => {
  const project = taskProject()
  const error = 'Диск заполнен'
  const createChat = vi
    .fn()
    .mockResolvedValue('last')
    .mockResolvedValueOnce('first')
    .mockRejectedValueOnce(new Error(error))
  const { service } = taskService(project, () => undefined, { createChat })
  const { id, events } = await service.create(taskInput(project.root, { mode: 'plan' }))
  const { digest } = await service.modeProfile(id, 'agent')
  const changed = await service.changeMode({
    id,
    mode: 'agent',
    instruction: 'Сделай',
    quality: quality('true'),
    confirmed: true,
    expectedSequence: events.length,
    workspaceConsent: { digest, privateData: false },
  })
  expect(changed).toMatchObject({ status: 'paused', error })
  expect(await service.finishCreation(id)).toMatchObject({ status: 'queued', chatId: 'last', previousChats: ['first'] })
})

test('a repair that cannot begin is told', async () => {
  const project = taskProject()
  const error = 'Диск заполнен'
  const { service, until, prompts } = taskService(project, writesHello, {
    async hasChat() {
      if (prompts.length > 0) throw new Error(error)
      return true
    },
  })
  const input = taskInput(project.root, { quality: quality('false') })
  await service.create(input)
  await service.start(input.id)
  expect(await until(input.id, (task) => task.error === error)).toMatchObject({ status: 'paused' })
})

test('the copy of a finished task can be removed, and comes back for one that goes on', async () => {
  const config = JSON.stringify({ version: 1, copyFiles: ['.env.local'], archive: ['test -e .env.local'] })
  const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env.local\n' })
  project.write({ '.env.local': 'ключ' })
  const found: boolean[] = []
  const { service, reaches } = taskService(project, (copy, prompt) => {
    found.push(copy.has('.env.local'))
    copy.write({ 'secret.key': 'ключ' }) // nobody would commit it
    if (prompt.includes('Напиши')) copy.commit({ 'hello.txt': `Привет ${found.length}` })
  })
  const { digest } = await inspectWorkspace(project.root)
  const workspaceConsent = { digest, privateData: true }
  const [merged, stopped, open] = [1, 2, 3].map(() => taskInput(project.root, { workspaceConsent }))
  for (const input of [merged!, stopped!, open!]) await service.create(input)
  await service.start(merged!.id)
  await reaches(merged!.id, 'done')
  await service.archive(stopped!.id)
  await reaches(stopped!.id, 'archived')

  const copyOf = (id: string) => service.list().find((task) => task.id === id)?.workspace?.worktree ?? ''
  const listed = await service.orphanCandidates(project.root)
  expect(listed.map(({ path }) => path).sort()).toEqual([copyOf(merged!.id), copyOf(stopped!.id)].sort())
  for (const { path, digest } of listed) {
    await service.cleanupCandidate({ root: project.root, path, digest, confirmed: true })
  }
  expect(await service.orphanCandidates(project.root)).toEqual([])
  await service.archive(merged!.id)
  await reaches(merged!.id, 'archived')
  await service.restore(stopped!.id)
  removeFolder(copyOf(open!.id)) // the user has tidied up
  for (const { id } of [stopped!, open!]) {
    await service.start(id)
    await reaches(id, 'done')
  }
  expect(found).toEqual([true, true, true])
})

test('a copy that git has not finished is used by nobody, since its missing files would count as deleted', async () => {
  const project = taskProject()
  const input = taskInput(project.root)
  const whole = await taskService(project, writesHello).service.create(input)
  const cutOff = { ...whole, status: 'preparing', workspace: undefined, chatId: undefined }
  await writeJsonAtomic(join(project.home, '.tasks', `${input.id}.json`), cutOff)
  const copy = whole.workspace?.worktree ?? ''
  project.git('worktree', 'lock', '--reason', 'initializing', copy)

  const { service, reaches } = taskService(project, writesHello)
  await expect(service.start(input.id)).rejects.toThrow('Git ещё создаёт рабочую копию')
  // That git was cut off long ago.
  rmSync(join(copy, 'README.md'))
  utimesSync(project.path(`.git/worktrees/${basename(copy)}/locked`), 0, 0)
  await service.start(input.id)
  await reaches(input.id, 'done')
  expect(project.has('README.md')).toBe(true)

  // The same when it was being brought back.
  const { id, workspace } = await service.create(taskInput(project.root, { mode: 'plan' }))
  rmSync(join(workspace!.worktree, 'README.md'))
  project.git('worktree', 'lock', '--reason', 'initializing', workspace!.worktree)
  await service.start(id)
  await reaches(id, 'done')
})

test.each([
  ['its copy', { workspace: undefined, chatId: undefined }],
  ['more than its branch', { workspace: undefined, chatId: undefined }],
  ['its chat', { chatId: undefined }],
])('a task that a restart cut off before it had %s gets it with its start', async (name, cutOff) => {
  const project = taskProject()
  const commits: AgentTurn = (copy) => void copy.commit({ 'hello.txt': 'привет' })
  const input = taskInput(project.root)
  const whole = await taskService(project, commits).service.create(input)
  await writeJsonAtomic(join(project.home, '.tasks', `${input.id}.json`), { ...whole, status: 'preparing', ...cutOff })
  if (name === 'more than its branch') project.git('worktree', 'remove', whole.workspace!.worktree)
  project.commit({ 'later.txt': '' }) // the user has gone on meanwhile

  const { service, reaches } = taskService(project, commits)
  await service.init()
  await service.start(input.id)
  await reaches(input.id, 'done')
  expect(project.read('hello.txt')).toBe('привет')
})
