// `npm run test:agents`: the real agent programs against what the application and its tests take for granted of them.
// They are large, so they are installed beside the cache of the tools and belong to no ordinary test run.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ensureBuild, ensureModules, ensurePrograms, root, TEST_SCREEN } from './setup.mjs'

/** By folder: both versions of OpenCode bring the command `opencode`. */
const PROGRAMS = {
  agents: { '@anthropic-ai/claude-code': '2.1.358', '@openai/codex': '0.177.3', 'opencode-ai': '1.19.5' },
  'agents-opencode2': { '@opencode/cli': '2.2.5' },
}

function run(command, ...args) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) process.exit(status || 1)
}

function installed(folder, name) {
  const file = join(folder, 'node_modules', name, 'package.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).version : undefined
}

await ensureModules()
await ensurePrograms(TEST_SCREEN)
for (const [place, dependencies] of Object.entries(PROGRAMS)) {
  const folder = join(root, 'node_modules', '.cache', place)
  if (Object.entries(dependencies).every(([name, version]) => installed(folder, name) === version)) continue
  console.log(`Installing ${Object.keys(dependencies).join(', ')}…`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ private: true, dependencies }))
  run('npm', 'install', '--prefix', folder, '--no-audit', '--no-fund', '--loglevel=error')
}
await ensureBuild()
run('npx', 'vitest', 'run', '--config', 'tests/agents/real/vitest.config.ts', ...process.argv.slice(2))
