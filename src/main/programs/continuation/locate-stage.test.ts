import { appendFileSync, existsSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { learnShellHomes } from '#main/base/platform'
import type { Launch } from '#main/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createLocateStage } from './locate-stage.ts'

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

const located = async (
  home: string,
  cwd: string,
  agent: 'claude' | 'codex',
  agentSessionId: string,
  mainFolder?: string,
) => {
  const { stage } = createLocateStage({ notePane: () => {}, fileOf: async () => undefined })
  const options = { paneId: 'p', workspaceId: 'w', cwd, agent, agentSessionId, resume: true }
  const env = { CLAUDE_CONFIG_DIR: home, CODEX_HOME: home }
  await stage.run({ options, extras: { env, settingsEnv: {}, configOverrides: [], mainFolder }, background: false })
  return options
}
const cwdOf = async (...place: Parameters<typeof located>) => (await located(...place)).cwd

test('a conversation goes on in the folder to which the user has moved it, until he goes on in another', async () => {
  const home = mkdtempSync(join(tmpdir(), 'moved-'))
  onTestFinished(() => removeFolder(home))
  const [project, other] = ['project', 'other'].map((name) => join(home, name)) as [string, string]
  for (const folder of [project, other]) mkdirSync(folder)
  const write = (path: string, ...records: object[]) => {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    appendFileSync(join(home, path), records.map((record) => `${JSON.stringify(record)}\n`).join(''))
  }

  // These he has begun by starting the program anew, one of them in a folder whose name looks the same to Claude Code.
  const [byHand, inShop] = ['8', '9'].map((digit) => SESSION.replace('7', digit)) as [string, string]
  const [site, shop] = ['сайт', 'цены'].map((name) => join(home, name)) as [string, string]
  for (const folder of [site, shop]) mkdirSync(folder)
  const transcriptOf = (folder: string, id: string) => `projects/${folder.replace(/[^A-Za-z0-9]/g, '-')}/${id}.jsonl`
  write(transcriptOf(other, byHand), { type: 'mode' }, { type: 'user', cwd: other })
  write(transcriptOf(shop, inShop), { type: 'user', cwd: shop })
  // And this one in the copy of another pane, where the workspace is a subfolder of the project.
  const [inCopy, ofOther] = [SESSION.replace('7', 'a'), join(home, 'project-worktrees', 'p-0123456789ab', 'app')]
  mkdirSync(ofOther, { recursive: true })
  write(transcriptOf(ofOther, inCopy), { type: 'user', cwd: ofOther })

  const transcript = transcriptOf(other, SESSION)
  const command = { type: 'system', content: '<command-name>/cd</command-name>\n<command-args>../other</command-args>' }
  write(
    transcript,
    { type: 'user', cwd: project },
    { ...command, cwd: other },
    { type: 'user', cwd: join(other, 'src') },
  )
  expect(await cwdOf(home, project, 'claude', SESSION)).toBe(other)
  // The pane has a copy of its own, which it leaves only for another project.
  const copy = join(home, 'copy')
  mkdirSync(copy)
  expect(await cwdOf(home, copy, 'claude', SESSION, project)).toBe(other)
  expect(await cwdOf(home, copy, 'claude', SESSION, other)).toBe(copy)
  write(transcript, { type: 'user', cwd: project })
  expect(await cwdOf(home, project, 'claude', SESSION)).toBe(project)

  expect(await cwdOf(home, project, 'claude', byHand)).toBe(other)
  expect(await cwdOf(home, site, 'claude', inShop)).toBe(shop)
  expect(await cwdOf(home, site, 'claude', inCopy, join(project, 'app'))).toBe(site)
  // The project was opened by a link.
  const link = join(home, 'link')
  symlinkSync(other, link)
  expect(await cwdOf(home, link, 'claude', byHand)).toBe(link)

  const [began, fork] = ['01a2c544-9f29-7723-acb2-a5c2ddb62f53', '01a2c544-c634-71b2-a554-bcd9fc24ee8a']
  const rollout = (id: string) => `sessions/2026/12/30/rollout-2026-12-30T04-45-38-${id}.jsonl`
  const meta = (cwd: string, more = {}) => ({ type: 'session_meta', payload: { cwd, ...more } })
  // "/worktree" before the first prompt makes no fork.
  const inWorktree = '01a2c566-4fc4-7121-a1e4-d90b49389893'
  const worktree = join(home, 'worktrees/62d9/project')
  mkdirSync(worktree, { recursive: true })
  write(rollout(inWorktree), meta(worktree), { type: 'turn_context', payload: { cwd: worktree } })
  write(rollout(began), meta(project))
  write(rollout(fork), meta(other, { forked_from_id: began }), { type: 'turn_context', payload: { cwd: other } })
  expect(await cwdOf(home, project, 'codex', began)).toBe(project)
  expect(await cwdOf(home, other, 'codex', began)).toBe(project)
  expect(await cwdOf(home, project, 'codex', fork)).toBe(other)
  write(rollout(fork), { type: 'turn_context', payload: { cwd: project } })
  expect(await cwdOf(home, project, 'codex', fork)).toBe(project)
  expect(await cwdOf(home, project, 'codex', inWorktree)).toBe(worktree)
})

test('a Claude Code pane goes on with its conversation once the user has named another folder for the program', async () => {
  const home = mkdtempSync(join(tmpdir(), 'renamed-'))
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await learnShellHomes({})
    removeFolder(home)
  })
  for (const name of ['CLAUDE_CONFIG_DIR', 'YELTO_PROFILE']) vi.stubEnv(name, undefined)
  vi.stubEnv('HOME', home)
  const transcript = `projects/${home.replace(/[^A-Za-z0-9]/g, '-')}/${SESSION}.jsonl`
  mkdirSync(dirname(join(home, '.claude', transcript)), { recursive: true })
  writeFileSync(join(home, '.claude', transcript), `${JSON.stringify({ type: 'user', cwd: home })}\n`)
  const present = join(home, 'dots')
  await learnShellHomes({ CLAUDE_CONFIG_DIR: present })
  await located(present, home, 'claude', SESSION)
  // Its shell may be another one, which still names the former folder.
  expect([present, join(home, '.claude')].map((place) => existsSync(join(place, transcript)))).toEqual([true, true])
})

test('a Codex pane that took the file after a step back for its session goes on with that session', async () => {
  const home = mkdtempSync(join(tmpdir(), 'codex-'))
  onTestFinished(() => removeFolder(home))
  const [session, further] = ['01a2c80f-2bcb-7723-81ac-e75d0ca88c55', '01a2c80f-4e40-7070-8635-cf973846b1eb']
  mkdirSync(join(home, 'sessions'))
  writeFileSync(join(home, `sessions/rollout-2026-12-30T17-46-16-${session}_${further}.jsonl`), '')
  const sessionOf = async (id: string) => (await located(home, home, 'codex', id)).agentSessionId
  expect([await sessionOf(further), await sessionOf(session), await sessionOf(SESSION)]).toEqual([
    session,
    session,
    SESSION,
  ])
})

const DELETED = { claude: /^⚠ Беседы 7f0c2c6e больше нет на диске.*30 дней/, codex: /^⚠ Беседы 7f0c2c6e .*в архив/ }

describe.each(['claude', 'codex'] as const)('a conversation of %s', (agent) => {
  test.each<[string, { wasThere?: boolean; content?: string; resume?: boolean }, RegExp?]>([
    ['that was deleted since is named', { wasThere: true }, DELETED[agent]],
    [
      'whose file is nothing but zeros is named',
      { content: '\0'.repeat(9) },
      /^⚠ Беседу 7f0c2c6e не продолжить: .*7f0c/,
    ],
    ['that is there is not', { wasThere: true, content: '{}\n' }],
    ['that never had a prompt is not', {}],
    ['that begins anew is not', { wasThere: true, resume: false }],
  ])('%s', async (_, { wasThere = false, content, resume = true }, told) => {
    const home = mkdtempSync(join(tmpdir(), 'lost-'))
    onTestFinished(() => removeFolder(home))
    const folder = join(home, agent === 'claude' ? 'projects/-work' : 'sessions')
    const file = join(folder, agent === 'claude' ? `${SESSION}.jsonl` : `rollout-2026-12-30T17-46-16-${SESSION}.jsonl`)
    mkdirSync(folder, { recursive: true })
    if (content) writeFileSync(file, content)

    const notes: string[] = []
    const { stage, isLost } = createLocateStage({
      notePane: (_paneId, note) => notes.push(note),
      fileOf: async ({ provider, sessionId }) =>
        wasThere && provider === agent && sessionId === SESSION ? file : undefined,
    })
    const options = { paneId: 'p', workspaceId: 'w', cwd: home, agent, agentSessionId: SESSION, resume }
    const env = { CLAUDE_CONFIG_DIR: home, CODEX_HOME: home }
    const launch: Launch = { options, extras: { env, settingsEnv: {}, configOverrides: [] }, background: false }
    const refusal = await stage.run(launch)
    expect([...notes, ...(refusal ? [refusal.refuse] : [])]).toEqual(told ? [expect.stringMatching(told)] : [])
    expect(isLost(launch) || refusal !== undefined).toBe(told !== undefined)
    // Claude Code would leave a bare shell.
    expect(refusal !== undefined).toBe(agent === 'claude' && content?.startsWith('\0') === true)
  })
})
