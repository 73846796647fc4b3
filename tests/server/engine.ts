import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, openSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { madeOnce, unpacked } from './packages.ts'

const IMAGES = {
  // npm's look for a newer version would hold up each build.
  node: ['node:22-slim', 'ENV NPM_CONFIG_UPDATE_NOTIFIER=false', 'CMD ["node"]'],
  caddy: [
    'caddy:2.10-alpine',
    'ENV XDG_CONFIG_HOME=/config XDG_DATA_HOME=/data',
    'CMD ["caddy", "run", "--config", "/etc/caddy/Caddyfile", "--adapter", "caddyfile"]',
  ],
  python: ['python:3.12-slim', 'CMD ["python3"]'],
  redis: ['redis:7-alpine', 'WORKDIR /data'],
  postgres: ['postgres:17-alpine', 'CMD ["begin"]'],
}

export const CONTROLLERS = ['cpu', 'cpuacct', 'devices', 'freezer', 'pids']

/** Why no real Docker can run on this machine, if it can't. */
export function whyNoDocker() {
  if (!CONTROLLERS.every((name) => existsSync(`/sys/fs/cgroup/${name}`))) {
    return 'Docker on a test server needs control groups of version 1'
  }
}

const PROGRAMS = ['docker.io', 'iptables', 'caddy', 'busybox-static', 'openssh-server', 'redis-server', 'postgresql']

export const enginePrograms = () => unpacked(...PROGRAMS, 'python3-pip')

export function images() {
  const script = fileURLToPath(new URL('images.sh', import.meta.url))
  const edition = createHash('sha256').update(readFileSync(script)).digest('hex').slice(0, 8)
  return madeOnce(`images-${edition}`, (fresh) =>
    execFileSync('sh', [script, enginePrograms(), fresh, dirname(dirname(process.execPath))], { stdio: 'inherit' }),
  )
}

/** Starts the engine of a test server and gives it the images that the host script uses. `enter` leads onto the server. */
export function startDocker(enter: (command: string[]) => string[]) {
  const run = (command: string[], input: 'ignore' | number = 'ignore') => {
    const [program, ...args] = enter(command)
    execFileSync(program!, args, { stdio: [input, 'ignore', 'inherit'] })
  }
  run(['sh', '-c', 'for name in iptables ip6tables; do ln -sf xtables-nft-multi /usr/sbin/$name; done'])
  run(['systemctl', 'enable', '--now', 'docker'])
  for (const [name, [image, ...changes]] of Object.entries(IMAGES)) {
    const options = changes.flatMap((change) => ['-c', change])
    run(['docker', 'import', ...options, '-', image!], openSync(join(images(), `${name}.tar`), 'r'))
  }
}
