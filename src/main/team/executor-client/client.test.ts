import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { type ExecutorEndpoint, Frames, frameOf } from '#shared/team/executor'
import { ExecutionClient } from './client.ts'

test('an executor is there whose connection came about while the application stood still', async () => {
  const server = createServer((socket) => {
    const frames = new Frames()
    const greet = (frame: unknown) =>
      socket.write(frameOf({ id: (frame as { id: string }).id, result: { version: 1, instance: 'a' } }))
    socket.on('data', (chunk) => frames.push(chunk).forEach(greet))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const client = new ExecutionClient()
  onTestFinished(() => {
    client.disconnect()
    server.close()
  })
  const endpoint = { version: 1, host: '127.0.0.1', port, token: 'a'.repeat(64), instance: 'a' } as ExecutorEndpoint
  const connecting = client.connect(endpoint)
  Atomics.wait(new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT)), 0, 0, 3100)
  expect(await connecting).toEqual({ instance: 'a' })
})
