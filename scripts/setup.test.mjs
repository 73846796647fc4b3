import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'

/** Installs one package, whose version is the whole lock file. It works once it is compiled. */
const NPM = `#!/bin/sh
if [ "$1" = rebuild ]; then
  [ "$(cat package-lock.json)" != broken ] || exit 1
  echo "$npm_config_nodedir" > headers
  echo "export default '$(cat package-lock.json)'" > node_modules/package/index.js
  exit
fi
mkdir -p node_modules/package
echo '{"type":"module","exports":"./index.js"}' > node_modules/package/package.json
mkdir -p node_modules/node-pty/prebuilds/darwin-arm64
: > node_modules/node-pty/prebuilds/darwin-arm64/spawn-helper
`
/** An application that loads a part of itself and a package when it is asked to. */
const BUILD = `import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
rmSync('dist', { recursive: true, force: true })
mkdirSync('dist')
const part = readFileSync('src/part', 'utf8')
writeFileSync('dist/' + part + '.js', "export { default } from 'package'")
writeFileSync('dist/main.js', \`
console.log('started')
process.stdin.once('data', async () => {
  console.log('\${part}', (await import('./\${part}.js')).default)
  process.stdin.unref()
})\`)`

function checkout() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'yelto-checkout-')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }))
  const write = (file, text, mode) => {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), text, { mode })
  }
  for (const file of ['setup.mjs', 'start.mjs']) cpSync(join('scripts', file), join(root, 'scripts', file))
  write('package.json', '{"type":"module"}')
  write('scripts/build.mjs', BUILD)
  write('bin/npm', NPM, 0o755)
  for (const program of ['python3', 'make', 'g++']) write(join('bin', program), '', 0o755)
  write('assets/empty', '')
  const env = { ...process.env, YELTO_BROWSER_PATH: 'none', PATH: join(root, 'bin') + delimiter + process.env.PATH }
  return {
    root,
    env,
    update(part, modules) {
      write('src/part', part)
      write('package-lock.json', modules)
    },
    breakNpm: () => write('bin/npm', '#!/bin/sh\nexit 1\n'),
    async start(more = {}) {
      const started = spawn(process.execPath, [join(root, 'scripts/start.mjs')], {
        env: { ...env, ...more },
        detached: true,
      })
      const ended = once(started, 'exit')
      const lines = createInterface(started.stdout)[Symbol.asyncIterator]()
      let line
      do {
        line = await lines.next()
        expect(line.done).toBe(false)
      } while (line.value !== 'started')
      return {
        name: () => readFileSync(`/proc/${started.pid}/comm`, 'utf8').trim(),
        signal: (name) => process.kill(-started.pid, name),
        status: async () => (await ended)[0],
        async useAll() {
          started.stdin.write('\n')
          const { value } = await lines.next()
          started.stdin.end()
          await ended
          return value
        },
      }
    },
    fails: () => spawnSync(process.execPath, [join(root, 'scripts/start.mjs')], { env }).status,
  }
}

test.skipIf(process.platform === 'win32')(
  'an update leaves the running application all that it has yet to load',
  async () => {
    const { root, update, start, breakNpm, fails } = checkout()
    update('one', '1')
    const first = await start()
    const starter = join(root, 'node_modules/node-pty/prebuilds/darwin-arm64/spawn-helper')
    expect(statSync(starter).mode & 0o111).toBe(0o111)
    update('two', '1')
    const second = await start()
    update('three', '2')
    const third = await start()
    // Back to modules that still have users, and on from there.
    update('four', '1')
    const fourth = await start()
    update('five', '3')
    const fifth = await start()
    update('five', 'broken')
    expect(fails()).toBe(1)
    update('five', '4')
    breakNpm()
    expect(fails()).toBe(1)

    expect(await third.useAll()).toBe('three 2')
    expect(await first.useAll()).toBe('one 1')
    expect(await second.useAll()).toBe('two 1')
    expect(await fourth.useAll()).toBe('four 1')
    expect(await fifth.useAll()).toBe('five 3')

    update('five', '3')
    expect(await (await start()).useAll()).toBe('five 3')
    const copies = readdirSync(join(root, 'running')).map((modules) => readdirSync(join(root, 'running', modules)))
    expect(copies).toEqual([[expect.any(String)]])
  },
)

test.skipIf(process.platform === 'win32')('packages that failed to compile are not taken for installed', async () => {
  const { update, start, fails } = checkout()
  update('one', 'broken')
  expect([fails(), fails()]).toEqual([1, 1])
  update('one', '1')
  expect(await (await start()).useAll()).toBe('one 1')
})

test.skipIf(process.platform === 'win32')(
  'packages are compiled with the headers of this Node.js, if it has any',
  async () => {
    const { root, update, start } = checkout()
    const node = join(root, 'node/bin/node')
    const header = join(root, 'node/include/node/node_version.h')
    for (const file of [node, header]) mkdirSync(dirname(file), { recursive: true })
    symlinkSync(process.execPath, node)
    const moved = `data:text/javascript,${encodeURIComponent(`process.execPath=${JSON.stringify(node)}`)}`
    const usedFor = async (modules, [major, minor, patch]) => {
      const parts = [`MAJOR_VERSION ${major}`, `MINOR_VERSION ${minor}`, `PATCH_VERSION ${patch}`]
      writeFileSync(header, parts.map((part) => `#define NODE_${part}\n`).join(''))
      update('one', modules)
      rmSync(join(root, 'node_modules'), { recursive: true, force: true })
      await (await start({ NODE_OPTIONS: `--import=${moved}`, npm_config_nodedir: undefined })).useAll()
      return readFileSync(join(root, 'headers'), 'utf8').trim()
    }
    expect(await usedFor('1', process.versions.node.split('.'))).toBe(join(root, 'node'))
    expect(await usedFor('2', [1, 2, 3])).toBe('')
  },
)

test.skipIf(process.platform === 'win32')('starts at the same time set up one after the other', async () => {
  const { update, start } = checkout()
  update('one', '1')
  const both = await Promise.all([start(), start()])
  update('two', '2')
  const next = await Promise.all([start(), start()])
  expect(await Promise.all([...both, ...next].map(({ useAll }) => useAll()))).toEqual([
    ...['one 1', 'one 1'],
    ...['two 2', 'two 2'],
  ])
})

/** A systemd in whose unit "terminal" the kernel ends so many programs after the start. The application is in `unit`. */
const unitsOf = (unit, kills) => `
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
const { readFileSync } = fs
let looks = 0
fs.readFileSync = (file, ...rest) => {
  if (file === '/proc/' + process.pid + '/cgroup') return '0::/terminal\\n'
  if (/^.proc.[0-9]+.cgroup$/.test(file)) return '0::/${unit}\\n'
  if (file !== '/sys/fs/cgroup/terminal/memory.events') return readFileSync(file, ...rest)
  return 'oom 2\\noom_kill ' + (2 + (looks++ && ${kills})) + '\\noom_group_kill 0\\n'
}
syncBuiltinESMExports()`

test.skipIf(process.platform === 'win32').each([
  ['its terminal is closed', 'SIGHUP', 'own', 0, true],
  ['somebody ends `npm start`', 'SIGTERM', 'own', 0, false],
  ['systemd ends the terminal because the memory has run out', 'SIGTERM', 'own', 1, true],
  ['a container is stopped in which the memory had run out', 'SIGTERM', 'terminal', 1, false],
])('%s: by %s to the starter, does the application go on?', async (_when, name, unit, kills, goesOn) => {
  const { update, start } = checkout()
  update('one', '1')
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(unitsOf(unit, kills))}`
  const { signal, status, useAll: answer } = await start({ NODE_OPTIONS })
  signal(name)
  if (goesOn) expect(await answer()).toBe('one 1')
  expect(await status()).toBe(goesOn ? 0 : 1)
})

test.skipIf(process.platform !== 'linux')('who ends all programs called "node" spares the application', async () => {
  const { update, start } = checkout()
  update('one', '1')
  const { name, useAll } = await start()
  expect(name()).toBe('YeltoCode')
  await useAll()
})

test.skipIf(process.platform === 'win32')('a patch of Node.js needs no new packages', async () => {
  const { update, start, breakNpm } = checkout()
  update('one', '1')
  await (await start()).useAll()
  breakNpm()
  const patched = "data:text/javascript,Object.defineProperty(process,'version',{value:'v99.0.0'})"
  expect(await (await start({ NODE_OPTIONS: `--import=${patched}` })).useAll()).toBe('one 1')
})

test.skipIf(process.platform === 'win32')('a checkout that takes no copy runs the build itself', async () => {
  const { root, update, start } = checkout()
  update('one', '1')
  await (await start()).useAll()
  rmSync(join(root, 'running'), { recursive: true })
  writeFileSync(join(root, 'running'), '')
  expect(await (await start()).useAll()).toBe('one 1')
})

test.skipIf(process.platform !== 'linux')('who has no compiler reads what to install', () => {
  const { root, update } = checkout()
  update('one', '1')
  const env = { ...process.env, CXX: '', PATH: root }
  const { status, stderr } = spawnSync(process.execPath, [join(root, 'scripts/start.mjs')], { env, encoding: 'utf8' })
  expect([status, stderr]).toEqual([1, expect.stringContaining('Установите: python3, make, g++\n')])
})

test.skipIf(process.platform === 'win32').each([
  ['by sudo', 0, 'ivan', true],
  ['as root', 0, undefined, false],
  ['without rights, in a shell that sudo has opened', 1000, 'ivan', false],
])('started %s: is the user warned that agents get the rights of root?', (_how, uid, SUDO_USER, isWarned) => {
  const { root, env, update } = checkout()
  update('one', '1')
  const NODE_OPTIONS = `--import=data:text/javascript,process.getuid=()=>${uid}`
  const { status, stderr } = spawnSync(process.execPath, [join(root, 'scripts/start.mjs')], {
    env: { ...env, SUDO_USER, NODE_OPTIONS },
    input: '\n',
    encoding: 'utf8',
  })
  expect([status, stderr.includes(`sudo chown -R ivan "${root}"`)]).toEqual([0, isWarned])
})

/** A Windows on which some program uses the modules. Each look at the clock is a minute later. */
const MODULES_IN_USE = `
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
Object.defineProperty(process, 'platform', { value: 'win32' })
let now = Date.now()
Date.now = () => (now += 60000)
fs.renameSync = () => { throw Object.assign(new Error('refused'), { code: 'EPERM' }) }
syncBuiltinESMExports()`

test.skipIf(process.platform === 'win32')('an update that needs programs closed says so first', async () => {
  const { root, update, start } = checkout()
  update('one', '1')
  await (await start()).useAll()
  update('one', '2')
  const env = { ...process.env, NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(MODULES_IN_USE)}` }
  const { status, stderr } = spawnSync(process.execPath, [join(root, 'scripts/start.mjs')], { env, encoding: 'utf8' })
  expect([status, stderr]).toEqual([1, expect.stringContaining('Закройте YeltoCode и его терминалы')])
  expect(existsSync(join(root, 'running/next'))).toBe(false)
})
