import { execFile, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import plain from 'node:http'
import secure from 'node:https'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { CONTROLLERS, enginePrograms, startDocker, whyNoDocker } from './engine.ts'
import { unpacked } from './packages.ts'
import { SSHD, startSsh } from './ssh.ts'

const folder = fileURLToPath(new URL('.', import.meta.url))
const PATH = 'PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin'
const NAMESPACES = ['--mount', '--net', '--pid', '--uts', '--ipc', '--fork', '--kill-child']

const FAULT = '/run/docker-stand-in/fault'
const DOCKER = `#!/usr/bin/python3 -IS
import sys
sys.path.append("/usr/local/lib")
from stand_in import main
main()
`
/** Tells what it was asked; a Docker that it enables works again. */
const SYSTEMCTL = `#!/bin/sh
echo "$*" >> /run/systemctl
[ "$1" != enable ] || rm -f ${FAULT}
`

export interface Outcome {
  status: number | null
  stdout: string
  stderr: string
}

/** Why no test server can run on this machine, if none can. */
export function whyNoServer() {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) return 'a test server needs Linux and root'
  if (spawnSync('unshare', [...NAMESPACES, 'true']).status !== 0) return 'a test server needs namespaces'
  if (spawnSync('ip', ['-V']).error) return 'a test server needs the program ip'
  if (!existsSync(SSHD) && spawnSync('apt-get', ['-v']).error) return 'a test server needs the program sshd'
}

/** A link between this machine and the server: an address for each end, on a network that nobody uses yet. */
function connect(pid: number) {
  const ip = (...args: string[]) => spawnSync('ip', args).status === 0
  for (let tries = 0; tries < 100; tries++) {
    const network = `10.77.${1 + Math.floor(Math.random() * 250)}`
    const link = `yelto${network.split('.')[2]}`
    if (!ip('link', 'add', link, 'type', 'veth', 'peer', 'name', 'eth0', 'netns', `${pid}`)) continue
    const inside = `ip address add ${network}.2/24 dev eth0 && ip link set eth0 up && ip route add default via ${network}.1`
    const joined =
      ip('address', 'add', `${network}.1/24`, 'dev', link) &&
      ip('link', 'set', link, 'up') &&
      spawnSync('nsenter', ['-t', `${pid}`, '-n', 'sh', '-c', inside]).status === 0
    if (joined) return `${network}.2`
    ip('link', 'delete', link)
  }
  throw new Error('no network for the test server')
}

/**
 * A server with a disk, processes and a network of its own. Docker is played by `docker.py`, or `real`. Whatever happens
 * to this process, the server ends with it.
 */
export async function startMachine({ programs = '', real = false } = {}) {
  const reason = whyNoServer() ?? (real ? whyNoDocker() : undefined)
  if (reason) throw new Error(reason)
  const disk = mkdtempSync(join(tmpdir(), 'yelto-server-'))
  const data = real ? mkdtempSync(join(tmpdir(), 'yelto-docker-')) : ''
  const namespaces = ['unshare', ...NAMESPACES, 'sh', join(folder, 'machine.sh'), disk, programs, data]
  const groups = ['sh', join(folder, 'groups.sh'), basename(disk), 'unshare', '--cgroup', ...namespaces.slice(1)]
  const [program, ...args] = real ? groups : namespaces
  const machine = spawn(program!, args, {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { ...process.env, CONTROLLERS: real ? CONTROLLERS.join(' ') : '' },
  })
  const failed = once(machine, 'exit').then(() => Promise.reject(new Error('the test server has not started')))
  const [pid] = (await Promise.race([once(createInterface(machine.stdout), 'line'), failed])).map(Number)
  const host = connect(pid!)

  /** Leads a command onto the server, as root; never onto this machine, should the namespaces be the wrong ones. */
  const enter = (command: string[]) => [
    'nsenter',
    '-t',
    `${pid}`,
    '-m',
    '-n',
    '-p',
    '-u',
    '-i',
    ...(real ? ['-C'] : []),
    'env',
    '-i',
    'HOME=/root',
    PATH,
    'sh',
    '-c',
    'test -e /run/test-server && exec "$@"',
    'sh',
    ...command,
  ]
  const run = (command: string[], input: string | Buffer = '') =>
    new Promise<Outcome>((resolve) => {
      const [program, ...args] = enter(command)
      const child = execFile(program!, args, { maxBuffer: 2 ** 26 }, (_, stdout, stderr) =>
        resolve({ status: child.exitCode, stdout, stderr }),
      )
      child.stdin?.on('error', () => {})
      child.stdin?.end(input)
    })
  const write = (path: string, content: string | Buffer, mode = '644') =>
    run(['sh', '-c', `mkdir -p "$(dirname "$0")" && cat > "$0" && chmod ${mode} "$0"`, path], content)

  if (real) {
    await write('/usr/bin/systemctl', readFileSync(join(folder, 'systemctl.sh')), '755')
    startDocker(enter)
  } else {
    // As a module, which Python compiles only once.
    await write('/usr/local/lib/stand_in.py', readFileSync(join(folder, 'docker.py')))
    await write('/usr/bin/docker', DOCKER, '755')
    await write('/usr/bin/systemctl', SYSTEMCTL, '755')
  }

  return {
    host,
    run,
    write,
    /** From now on Docker fails at the calls that fit, with this text. */
    breakDocker: async (when: string, says = 'so the test wants it') => {
      await write(`${FAULT}.new`, `${when}\n${says}`)
      await run(['mv', `${FAULT}.new`, FAULT])
    },
    mendDocker: () => run(['rm', '-f', FAULT]),
    /** What a web address of the server answers, however its name would resolve and whoever signed its certificate. */
    get: (name: string, path = '/', { https = false, agent = false as secure.Agent | false } = {}) =>
      new Promise<{ status?: number; text: string; headers: plain.IncomingHttpHeaders }>((resolve, reject) => {
        const ask = () => {
          const options = { host, path, headers: { host: name }, agent }
          const request = https
            ? secure.request({ ...options, servername: name, rejectUnauthorized: false })
            : plain.request(options)
          request.on('response', (response) => {
            const { statusCode: status, headers } = response
            text(response).then((text) => resolve({ status, text, headers }), reject)
          })
          // As browsers do when the server ends a kept connection in the moment in which they use it again.
          const again = (error: NodeJS.ErrnoException) => request.reusedSocket && error.code === 'ECONNRESET'
          request.on('error', (error) => (again(error) ? ask() : reject(error))).end()
        }
        ask()
      }),
    async stop() {
      machine.stdin.end()
      await failed.catch(() => {})
      for (const left of [disk, data].filter(Boolean)) rmSync(left, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** A machine with an SSH service. `key` is the file of a private key that it knows; `allow` takes more public ones. */
export async function startServer({ real = false } = {}) {
  const programs = real ? enginePrograms() : existsSync(SSHD) ? '' : unpacked('openssh-server')
  const machine = await startMachine({ real, programs })
  const { keys, key, allow } = await startSsh(machine)
  const stop = async () => {
    await machine.stop()
    rmSync(keys, { recursive: true, maxRetries: 5 })
  }
  return { ...machine, port: 22, user: 'root', key, allow, stop }
}
