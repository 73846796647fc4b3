// `npm run test:agents`: the real agent programs against what the application and its tests take for granted of them.
// They are large, so they are installed beside the cache of the tools and belong to no ordinary test run.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ensureModules, root } from './setup.mjs'

const PROGRAMS = { '@openai/codex': '0.177.3', 'opencode-ai': '1.19.5' }
const folder = join(root, 'node_modules', '.cache', 'agents')

function run(command, ...args) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) process.exit(status || 1)
}

function installed(name) {
  const file = join(folder, 'node_modules', name, 'package.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).version : undefined
}

ensureModules()
if (Object.entries(PROGRAMS).some(([name, version]) => installed(name) !== version)) {
  console.log('Installing the agent programs…')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ private: true, dependencies: PROGRAMS }))
  run('npm', 'install', '--prefix', folder, '--no-audit', '--no-fund', '--loglevel=error')
}
run('npx', 'vitest', 'run', '--config', 'tests/agents/real/vitest.config.ts', ...process.argv.slice(2))
