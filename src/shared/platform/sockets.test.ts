import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { platform } from './platform.ts'

test.skipIf(platform.isWindows)('a server is told from a program that waits for nobody', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  const other = spawn('sleep', ['100'])
  onTestFinished(() => {
    other.kill()
    server.close()
  })
  await Promise.all([once(server, 'listening'), once(other, 'spawn')])
  expect(await platform.listening?.([other.pid!, process.pid])).toEqual([process.pid])
  expect(await platform.listening?.([other.pid!])).toEqual([])
})
