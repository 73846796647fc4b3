import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { platform } from '#shared/platform'
import { watchServers } from './other-servers.ts'

const serve = (port = 0) =>
  `require('net').createServer(() => {}).listen(${port}, '127.0.0.1', function () { console.log(this.address().port) })`
const speakTo = (port: number) => `require('net').connect(${port}, '127.0.0.1', () => console.log(1))`
/** As Cypress does it. */
const fromElsewhere = (code: string) =>
  `require('child_process').spawn(process.execPath, ['-e', ${JSON.stringify(code)}], { cwd: '/', stdio: 'inherit' })`

test.runIf(platform.id === 'linux')('only the test’s own programs speak for it to a server of the user', async () => {
  const { root, home, write } = testRepo()
  const copies = `${home}/p-worktrees`
  const checkout = `${copies}/check-1`
  write({ '../p-worktrees/check-1/a.txt': '', '../p-worktrees/pane-1/a.txt': '' })
  const run = async (folder: string, code: string) => {
    const child = spawn(process.execPath, ['-e', code], { cwd: folder, detached: true })
    const end = async () => {
      if (child.exitCode !== null || child.signalCode) return
      process.kill(-child.pid!, 'SIGKILL')
      await once(child, 'close')
    }
    onTestFinished(end)
    const [said] = await once(child.stdout, 'data')
    return { end, said: Number(said) }
  }
  const server = await run(root, serve())
  const port = server.said
  /** What is noticed while such a program is connected, and once it has ended. */
  const noticed = async (folder: string, ...code: string[]) => {
    const { look, spokenTo } = await watchServers([root, copies])
    const { end } = await run(folder, code.join(';'))
    await look(checkout)
    await end()
    await look(checkout)
    return [...spokenTo]
  }
  for (const folder of ['/', root, `${copies}/pane-1`]) expect(await noticed(folder, speakTo(port)), folder).toEqual([])
  expect(await noticed(checkout, speakTo(port))).toEqual([port])
  expect(await noticed(checkout, fromElsewhere(speakTo(port)))).toEqual([port])

  const closed = await watchServers([root, copies])
  await closed.lookBack('Email address already in use')
  expect([...closed.spokenTo]).toEqual([])
  await closed.lookBack(`Error: listen EADDRINUSE: address already in use 127.0.0.1:${port}`)
  expect([...closed.spokenTo]).toEqual([port])

  const { look, spokenTo } = await watchServers([root, copies])
  await server.end()
  await run(checkout, serve(port))
  await run(checkout, speakTo(port))
  await look(checkout)
  expect([...spokenTo]).toEqual([])
})
