// `npm run test:server`: publishing to a real server, with SSH, Docker and Caddy, in namespaces of its own.
// It takes minutes, so it belongs to no ordinary test run.
import { spawnSync } from 'node:child_process'
import { ensureBuild, ensureModules, ensurePrograms, root, TEST_SCREEN } from './setup.mjs'

await ensureModules()
await ensurePrograms([
  ...TEST_SCREEN,
  { programs: ['ssh'], debian: 'openssh-client' },
  { programs: ['ip'], debian: 'iproute2' },
  { programs: ['python3'], debian: 'python3' },
])
await ensureBuild()
const args = ['vitest', 'run', '--config', 'tests/server/vitest.config.ts', ...process.argv.slice(2)]
process.exitCode = spawnSync('npx', args, { cwd: root, stdio: 'inherit' }).status ?? 1
