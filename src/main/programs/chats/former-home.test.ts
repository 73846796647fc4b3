import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { learnShellHomes } from '#main/base/platform'
import type { ChatMeta } from '#shared/programs/chats'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { takeSessionAlong } from './former-home.ts'

const ID = '01a2d724-3d78-7331-b34e-5820c14b9111'
const FILES = {
  claude: `projects/-work/${ID}.jsonl`,
  codex: `sessions/2027/01/02/rollout-2027-01-02T10-00-00-${ID}.jsonl`,
}

interface Case {
  copied?: string
  linked?: true
  env?: object
  logins?: string[]
  /** of the work, when that is no longer where the session began */
  cwd?: string
}

/** Expected is the session, and what else is beside it then. */
test.each<[string, 'claude' | 'codex', Case, ...string[]]>([
  ['goes along', 'claude', {}, 'one\ntwo\n'],
  ['goes along', 'codex', {}, 'one\ntwo\n'],
  ['takes the place of an older copy', 'claude', { copied: 'one\n' }, 'one\ntwo\n'],
  ['leaves the turns that only the copy has beside it', 'claude', { copied: 'one\n2\n' }, 'one\ntwo\n', 'one\n2\n'],
  ['leaves the turns that only the copy has beside it', 'codex', { copied: 'one\n2\n' }, 'one\ntwo\n', 'one\n2\n'],
  ['goes along from the folder where it began', 'claude', { cwd: '/work-copy' }, 'one\ntwo\n'],
  ['stays where it has gone on since', 'claude', { copied: 'one\ntwo\nthree\n' }, 'one\ntwo\nthree\n'],
  ['stays where a link leads to the former folder', 'claude', { linked: true }, 'one\ntwo\n'],
  ['stays with a chat that has an account of its own', 'codex', { env: { CODEX_HOME: '/account' } }],
  ['stays when somebody else is signed in there', 'codex', { logins: ['one', 'other'] }],
])('a session %s once the user has named another folder for %s', async (_, engine, how, ...expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'former-'))
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await learnShellHomes({})
    removeFolder(folder)
  })
  for (const name of ['CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'YELTO_PROFILE']) vi.stubEnv(name, undefined)
  vi.stubEnv('HOME', folder)
  const [former, present] = [join(folder, `.${engine}`), join(folder, 'dots')]
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  write(join(former, FILES[engine]), 'one\ntwo\n')
  if (how.linked) symlinkSync(former, present)
  if (how.copied) write(join(present, FILES[engine]), how.copied)
  for (const [at, account_id] of (how.logins ?? []).entries())
    write(join([former, present][at]!, 'auth.json'), JSON.stringify({ tokens: { account_id } }))
  await learnShellHomes({ CLAUDE_CONFIG_DIR: present, CODEX_HOME: present })

  await takeSessionAlong({ engine, nativeSessionId: ID, cwd: how.cwd ?? '/work' } as ChatMeta, { ...how.env })
  const place = dirname(join(present, FILES[engine]))
  const names = existsSync(place) ? readdirSync(place) : []
  const inOrder = [...names.filter((name) => name.includes(ID)), ...names.filter((name) => !name.includes(ID))]
  expect(inOrder.map((name) => readFileSync(join(place, name), 'utf8'))).toEqual(expected)
})
