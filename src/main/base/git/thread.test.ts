import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runHere, spawnGit, startGitBy } from './process.ts'
import { runGit } from './runner.ts'
import { testRepo } from './testing.ts'
import { startGitInThread } from './thread.ts'

/** Says its arguments in two pieces, knows no other branch, and ends in the middle of a merge. */
const STARTER = `
const { parentPort } = require('node:worker_threads')
parentPort.on('message', ({ id, call, args: [run] = [] }) => {
  if (call !== 'run') return
  const command = run.args[0]
  if (command === 'merge') process.exit(1)
  const output = Buffer.from(run.args.join(' '))
  if (run.piecesOf) for (const half of [output.subarray(0, 3), output.subarray(3)])
    parentPort.postMessage({ id, call: 'take', args: [run.piecesOf, half] })
  const failure = { message: 'Нет такой ветки', stderr: 'fatal: bad revision' }
  parentPort.postMessage({ id, answer: command === 'switch' ? failure : { output } })
})`

test('git that a thread starts answers and fails as it does here, also after that thread has ended', async () => {
  const { root, home } = testRepo()
  onTestFinished(() => startGitBy(runHere))
  writeFileSync(join(home, 'git-starter.js'), STARTER)
  startGitInThread(home)

  const pieces: string[] = []
  await Promise.all([
    spawnGit(root, ['log', '-1'], { onOutput: (piece) => pieces.push(piece.toString()) }),
    expect(runGit(root, ['status'])).resolves.toBe('status'),
  ])
  expect(pieces).toEqual(['log', ' -1'])
  await expect(runGit(root, ['switch'])).rejects.toMatchObject({ name: 'Error', stderr: 'fatal: bad revision' })
  await expect(runGit(root, ['merge'])).rejects.toThrow('без ответа')
  expect(await runGit(root, ['diff'])).toBe('diff')
})

test('git answers also where no thread can be started', async () => {
  const { root, home, head } = testRepo({ 'a.txt': '' })
  onTestFinished(() => startGitBy(runHere))
  vi.spyOn(console, 'error').mockReturnValue()
  startGitInThread(home)
  await expect(spawnGit(root, ['rev-parse', 'HEAD'])).rejects.toThrow('без ответа')
  expect(await runGit(root, ['rev-parse', 'HEAD'])).toBe(`${head()}\n`)
})
