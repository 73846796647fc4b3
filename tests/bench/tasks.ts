// From the end of an agent's turn to the merge of its checked result, beside the same git commands by hand.
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { TaskService } from '#main/team/tasks'
import { atMostTimes, benchmark, sideBySide } from './support/measure.ts'

const ROUNDS = 15
const FILES = 1000

const run = async (cwd: string, command: string) =>
  (await promisify(execFile)('git', command.split(' '), { cwd })).stdout.trim()

async function makeProject(root: string) {
  mkdirSync(root)
  for (let file = 0; file < FILES; file++) writeFileSync(join(root, `file${file}.txt`), `${file}\n`.repeat(50))
  await run(root, 'init -q -b main')
  for (const setting of ['user.name bench', 'user.email bench@example.invalid', 'gc.auto 0']) {
    await run(root, `config ${setting}`)
  }
  await run(root, 'add -A')
  await run(root, 'commit -q -m start')
}

async function commitIn(copy: string) {
  writeFileSync(join(copy, `${randomUUID()}.txt`), '')
  await run(copy, 'add -A')
  await run(copy, 'commit -q -m work')
}

await benchmark(async (atEnd) => {
  // As in a project that its user trusts. In others git is asked before each step what the project would have it run.
  process.env.YELTO_GIT_TRUST_LOCAL = '1'
  const folder = mkdtempSync(join(tmpdir(), 'bench-tasks-'))
  atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const project = join(folder, 'project')
  await makeProject(project)

  let merged = () => {}
  const tasks = new TaskService({
    directory: join(folder, 'tasks'),
    createChat: async ({ id }) => `chat-${id}`,
    send: async () => ({ ok: true, turnId: 'turn' }),
    choicesMade: () => 0,
    stop: async () => {},
    removeChat: async () => {},
    hasChat: () => true,
    endWork: async () => {},
    hasPlace: () => true,
    readChat: async () => [],
    changed: ({ status }) => status === 'done' && merged(),
    gone() {},
  })

  async function ours() {
    const id = randomUUID()
    const quality = { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 0 }
    const request = { id, root: project, title: 'Задача', instruction: 'Сделай', engine: 'claude' as const }
    const { workspace } = await tasks.create({ ...request, quality, autoMerge: true, confirmedQuality: true })
    await tasks.start(id)
    await commitIn(workspace?.worktree ?? '')
    const startedAt = performance.now()
    const done = new Promise<void>((resolve) => {
      merged = resolve
    })
    await tasks.turnEnded({ type: 'turn.end', chatId: `chat-${id}`, turnId: 'turn', status: 'ok', ts: Date.now() })
    await done
    return performance.now() - startedAt
  }

  async function byHand() {
    const name = randomUUID()
    const copy = join(folder, `copy-${name}`)
    const candidate = join(folder, `candidate-${name}`)
    await run(project, `worktree add -q -b ${name} ${copy}`)
    await commitIn(copy)
    const startedAt = performance.now()
    await run(copy, 'status --porcelain')
    await run(project, `worktree add -q --detach ${candidate} main`)
    await run(candidate, `merge -q --no-ff --no-edit ${name}`)
    await promisify(execFile)('/bin/sh', ['-c', 'true'], { cwd: candidate })
    const commit = await run(candidate, 'rev-parse HEAD')
    for (const place of [project, copy, candidate]) await run(place, 'status --porcelain')
    await run(project, `merge -q --ff-only ${commit}`)
    return performance.now() - startedAt
  }

  const figures = await sideBySide(ROUNDS, ours, byHand)
  return [{ what: 'turn to merge', unit: 'ms', peer: 'git by hand', ...figures, aim: atMostTimes(2) }]
})
