import { chmod, writeFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'

/** The program only hands its arguments on and lives as long as the answer. */
const PROGRAM = `
const { request } = require('node:http')
const call = request({ socketPath: SOCKET, method: 'POST' }, (answer) => {
  answer.pipe(process.stdout)
  answer.on('end', () => { process.exitCode = Number(answer.headers['x-exit-code']) })
})
call.on('error', () => process.exit(1))
call.end(JSON.stringify(process.argv.slice(2)))
`

export interface Command {
  args: string[]
  /** Prints and ends the program; until then it runs. */
  end(code: number, output?: string): void
  /** The program has ended, by itself or killed. */
  onEnded(listener: () => void): void
}

/** Writes an executable in place of go-ios, each run of which `answer` decides. */
export async function startGoIos(program: string, socketPath: string, answer: (command: Command) => void) {
  await writeFile(program, `#!${process.execPath}\n${PROGRAM.replace('SOCKET', JSON.stringify(socketPath))}`)
  await chmod(program, 0o755)
  const running = new Set<ServerResponse>()
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    running.add(response)
    response.on('close', () => running.delete(response))
    answer({
      args: JSON.parse(Buffer.concat(chunks).toString()),
      end(code, output = '') {
        response.setHeader('x-exit-code', code)
        response.end(output)
      },
      onEnded: (listener) => response.on('close', listener),
    })
  })
  await new Promise<void>((resolve) => server.listen(socketPath, resolve))
  return async () => {
    for (const response of running) response.destroy()
    await new Promise((resolve) => server.close(resolve))
  }
}
