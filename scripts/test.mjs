// `npm test`: everything that must hold before a change lands.
import { spawnSync } from 'node:child_process'
import { BROWSER, ensureBuild, ensureModules, ensurePrograms, root } from './setup.mjs'

const JOURNEY_PROGRAMS = [
  BROWSER,
  { programs: ['xdg-open'], debian: 'xdg-utils' },
  { programs: ['Xvfb'], debian: 'xvfb' },
  { programs: ['openbox'], debian: 'openbox' },
  { programs: ['dbus-daemon'], debian: 'dbus' },
  { programs: ['gnome-keyring-daemon'], debian: 'gnome-keyring' },
  { programs: ['secret-tool'], debian: 'libsecret-tools' },
  { programs: ['ps'], debian: 'procps' },
  { programs: ['git'], debian: 'git' },
]

const step = (title, command, ...args) => {
  const startedAt = Date.now()
  console.log(`\n— ${title}`)
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) {
    console.error(`${title}: failed`)
    process.exit(status || 1)
  }
  console.log(`${title}: ${Math.round((Date.now() - startedAt) / 1000)} s`)
}

ensureModules()
ensurePrograms(JOURNEY_PROGRAMS)
step('Format and lint', 'npx', 'biome', 'check', '.')
step('Imports', process.execPath, 'scripts/check-imports.mjs')
step('Types', 'npx', 'tsc', '-p', '.')
ensureBuild()
step('Unit tests', 'npx', 'vitest', 'run', '--project', 'unit')
step('Journeys', 'npx', 'vitest', 'run', '--project', 'journeys')
