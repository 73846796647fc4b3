import { gzipSync } from 'node:zlib'
import { Header } from 'tar'
import { expect } from 'vitest'
import killer from './kill-at.py?raw'
import type { startMachine } from './server.ts'

export const SCRIPT = '/usr/local/lib/yelto-host/yelto-host.py'

/** A project as it is uploaded. `secret`: files that hold keys. */
export function pack(files: Record<string, string | Buffer>, secret: readonly string[] = []) {
  const pieces = Object.entries(files).flatMap(([path, content]) => {
    const body = Buffer.from(content)
    const header = new Header({ path, size: body.length, mode: secret.includes(path) ? 0o600 : 0o644, type: 'File' })
    header.encode()
    return [header.block!, body, Buffer.alloc(-body.length & 511)]
  })
  return gzipSync(Buffer.concat([...pieces, Buffer.alloc(1024)]))
}

/** Runs the host script of a test server, without SSH. With `killAt` it is killed at that line of its run. */
export function hostOf(server: Awaited<ReturnType<typeof startMachine>>) {
  async function host(args: string, input?: string | Buffer, killAt?: number) {
    const killed = killAt === undefined ? [] : ['/run/kill-at.py', `${killAt}`]
    // As on a hardened server.
    const strict = ['sh', '-c', 'umask 077; exec python3 "$@"', 'sh']
    const { stdout, stderr, status } = await server.run([...strict, ...killed, SCRIPT, ...args.split(' ')], input)
    const lines = stdout.trimEnd().split('\n')
    const [, mark, text] = /^YELTO_(RESULT|ERROR) (.*)$/.exec(lines.at(-1)!) ?? []
    const data = text ? JSON.parse(text) : {}
    return { ...(mark === 'RESULT' ? { data } : data), lines: lines.slice(0, -1), stderr, status }
  }
  const install = async (script: string) => {
    await server.write(SCRIPT, script)
    await server.write('/run/kill-at.py', killer)
  }
  return Object.assign(host, { install })
}

type Host = ReturnType<typeof hostOf>

/**
 * Kills deploys at places spread over their whole run: after each, the old or the new version must be there whole. One
 * that was killed just before the proxy learned of it may appear with the next change of the routes.
 */
export async function killDeploys(
  count: number,
  host: Host,
  deploy: (version: string, killAt?: number) => ReturnType<Host>,
  serves: () => Promise<string>,
) {
  const lines = async (run: ReturnType<Host>) => Number(/lines: (\d+)/.exec((await run).stderr)![1])
  const start = await lines(host('version', '', 0))
  const end = await lines(deploy('0', 0))
  let serving = 0
  for (let kill = 1; kill <= count; kill++) {
    const place = Math.round(start + ((end - start) * kill) / (count + 1))
    expect(await deploy(`${kill}`, place)).toMatchObject({ status: null })
    const now = Number(await serves())
    expect(now).toBeGreaterThanOrEqual(serving)
    expect(now).toBeLessThanOrEqual(kill)
    serving = now
  }
}
