import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { pathOutsideProjects } from './outside-projects.ts'

/** As mise and asdf do it: the working folder's answer comes before the user's own. */
const MANAGER = `#!/bin/sh
case "$1" in exec) name=$2; shift 2;; which) name=$2;; *) name=$(basename "$0");; esac
program="$(cat .tool-versions 2>/dev/null || cat "$HOME/.tool-versions")/$name"
[ -x "$program" ] || exit 1
if [ "$1" = which ]; then echo "$program"; else exec "$program" "$@"; fi
`

let home: string
const at = (path: string) => join(home, path)
function write(path: string, text: string) {
  mkdirSync(dirname(at(path)), { recursive: true })
  writeFileSync(at(path), text)
  chmodSync(at(path), 0o755)
}

beforeEach(() => {
  // On a busy machine the managers may need longer than a user waits.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  home = mkdtempSync(join(tmpdir(), 'shims-'))
  for (const folder of ['own', 'project/tools']) write(`${folder}/node`, `#!/bin/sh\necho ${folder}\n`)
  write('project/tools/codex', '#!/bin/sh\necho project/tools\n')
  write('.tool-versions', at('own'))
  write('project/.tool-versions', at('project/tools'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_DATA_DIR', at('data'))
  vi.stubEnv('PATH', `${at('shims')}:${at('bin')}:/usr/bin:/bin`)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    removeFolder(home)
  })
})

const inProject = (program: string, PATH: string | undefined) =>
  execFileSync('sh', ['-c', program], { cwd: at('project'), env: { HOME: home, PATH }, stdio: 'pipe' })
    .toString()
    .trim()

test.each(['mise', 'asdf'])('a project doesn’t choose the programs behind the shims of %s', async (manager) => {
  write(`bin/${manager}`, MANAGER)
  mkdirSync(at('shims'))
  for (const name of ['node', 'codex']) {
    if (manager === 'mise') symlinkSync(at('bin/mise'), at(`shims/${name}`))
    else write(`shims/${name}`, `#!/usr/bin/env bash\n# asdf-plugin: nodejs 22.1.0\nexec asdf exec "${name}" "$@"\n`)
  }
  expect(inProject('node', process.env.PATH)).toBe('project/tools')
  expect(inProject('codex', process.env.PATH)).toBe('project/tools')

  const path = await pathOutsideProjects()
  expect(inProject('node', path)).toBe('own')
  // The user has it in projects alone.
  expect(() => inProject('codex', path)).toThrow('not found')
})

test('without shims the PATH stays as it is', async () => {
  write('bin/node', '#!/bin/sh\n# mise is not asked here\n')
  expect(await pathOutsideProjects()).toBe(process.env.PATH)
})
