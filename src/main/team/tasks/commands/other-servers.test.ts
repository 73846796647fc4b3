import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { platform } from '#shared/platform'
import { watchServers } from './other-servers.ts'

const SERVER = `require('http').createServer((_, r) => r.end('ok')).listen(0, '127.0.0.1', function () { console.log(this.address().port) })`

test.runIf(platform.id === 'linux')(
  'a desktop application that the user’s tools start anew is no test that speaks to his server',
  async () => {
    const { root, home, write } = testRepo()
    write({ '../p-worktrees/check-1/a.txt': '' })
    const run = async (folder: string, code: string) => {
      const child = spawn(process.execPath, ['-e', code], { cwd: folder })
      onTestFinished(() => void child.kill('SIGKILL'))
      const [said] = await once(child.stdout, 'data')
      return { child, said: Number(said) }
    }
    const { said: port } = await run(root, SERVER)
    const speak = `fetch('http://127.0.0.1:${port}').then(() => console.log(1)); setInterval(() => {}, 1000)`
    const { look, spokenTo } = await watchServers(root, `${home}/p-worktrees`)
    const speakFrom = async (folder: string) => {
      const { child } = await run(folder, speak)
      await look()
      child.kill('SIGKILL')
      await once(child, 'exit')
      return spokenTo()
    }
    expect(await speakFrom(root)).toEqual([])
    expect(await speakFrom(`${home}/p-worktrees/check-1`)).toEqual([port])
  },
)
