import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { normalizeSettings } from '#shared/programs/settings'
import { type AgentLaunchSpec, launchArgv, launchCommand } from './launch-command.ts'
import { quoted, shellQuoted } from './launch-parts.ts'

const ID = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'
const SES = 'ses_0123456789abcdef'

const settings = normalizeSettings({})
const command = (spec: Partial<AgentLaunchSpec>) =>
  launchCommand(settings, {
    agent: 'claude',
    resume: false,
    sessionExists: false,
    codexHome: '/nowhere',
    cwd: '/nowhere',
    configOverrides: [],
    trustedHarness: false,
    shell: 'posix',
    ...spec,
  })

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'launch-'))
  vi.stubEnv('HOME', home)
})

const TITLE = `-c 'tui.terminal_title=["app-name","thread-id","thread-title"]'`
const opencode = { agent: 'custom', harness: 'opencode' } as const
const opencode1 = { ...opencode, custom: 'opencode', harnessMajor: 1 }
const opencode2 = { ...opencode1, harnessMajor: 2 }

it.each<[string, Partial<AgentLaunchSpec>, string | undefined]>([
  ['a new session', { sessionId: ID, resume: true }, `claude --session-id ${ID}`],
  ['a session on disk', { sessionId: ` ${ID} `, sessionExists: true }, `claude --resume ${ID}`],
  [
    'what was chosen in OpenCode 1.x',
    { ...opencode1, sessionId: SES, sessionExists: true, chosen: { agent: 'plan', model: 'local/second' } },
    `opencode --session ${SES} --agent plan`,
  ],
  ['no id', {}, 'claude'],
  ['an id of another kind', { sessionId: SES, resume: true }, 'claude -c'],
  [
    'every option of Claude Code',
    { model: 'op"us', effort: 'ultra', permissionMode: 'plan', mcpConfig: '/m c', settingsFile: `/a"'b` },
    `claude --model "opus" --effort max --permission-mode plan --mcp-config "/m c" --settings '/a"b'`,
  ],
  [
    'instructions of a copy',
    {
      sessionId: ID,
      sessionExists: true,
      claudeResumeOptions: ['--renew', 'on'],
      promptFiles: { plain: '/p', withNaming: '/n' },
    },
    `claude --resume ${ID} --renew on --append-system-prompt-file "/p"`,
  ],
  [
    'a Claude Code that ends at unknown options',
    {
      unknownOptions: ['--append-system-prompt-file', '--effort'],
      effort: 'high',
      promptFiles: { plain: '/p', withNaming: '/a b' },
      sessionId: ID,
    },
    `claude --append-system-prompt "$(cat "/p")" --session-id ${ID}`,
  ],
  ['what would run commands', { model: 'a$(id)', effort: 'low;id', permissionMode: '`id`' }, `claude --model 'a$(id)'`],
  ['a command of the user’s own', { custom: ' claude --verbose ', sessionId: ID }, 'claude --verbose'],
  ['a new Codex', { agent: 'codex', sessionId: ID }, `codex ${TITLE}`],
  [
    'a Codex that asks before it changes anything',
    { agent: 'codex', permissionMode: 'default' },
    `codex ${TITLE} -a on-request -s read-only`,
  ],
  ['a Codex that never had a session', { agent: 'codex', resume: true }, `codex ${TITLE}`],
  ['a Codex whose session is gone', { agent: 'codex', sessionId: ID, resume: true }, `codex ${TITLE} resume`],
  [
    'every option of Codex',
    {
      agent: 'codex',
      sessionId: ID,
      sessionExists: true,
      model: 'gpt-5',
      effort: 'ultra',
      permissionMode: 'acceptEdits',
      configOverrides: [' a=1 ', ' ', 'b="x"'],
    },
    `codex ${TITLE} --model "gpt-5" -c model_reasoning_effort=ultra -a on-request -s workspace-write -c "a=1" -c 'b="x"' --cd . resume ${ID}`,
  ],
  ['OpenCode 2', { ...opencode2, sessionId: SES }, `opencode --standalone --session ${SES}`],
  [
    'OpenCode by its path',
    { ...opencode2, custom: `"/o c/opencode" -s ${SES}`, permissionMode: 'bypassPermissions', sessionId: 'x' },
    `"/o c/opencode" --standalone --session ${SES} --auto`,
  ],
  ['OpenCode 2 that goes on', { ...opencode2, resume: true }, 'opencode --standalone --continue'],
  [
    'OpenCode 2 that has left the session of its command',
    { ...opencode2, custom: 'opencode --session ses_00000000', sessionId: SES, sessionExists: true },
    `opencode --standalone --session ${SES}`,
  ],
  ['OpenCode 1', { ...opencode1, sessionId: SES }, 'opencode'],
  ['OpenCode 1 that goes on', { ...opencode1, sessionId: SES, sessionExists: true }, `opencode --session ${SES}`],
  ['OpenCode 1 of unknown session', { ...opencode1, resume: true }, 'opencode --continue'],
  ['OpenCode 1 with full rights', { ...opencode1, permissionMode: 'bypassPermissions' }, 'opencode --auto'],
  [
    'OpenCode of unknown version',
    { ...opencode, custom: 'opencode', sessionId: SES, sessionExists: true },
    `opencode --session ${SES}`,
  ],
  ['OpenCode with other options', { ...opencode, custom: 'opencode -m x', sessionId: SES }, 'opencode -m x'],
  ['a runner', { ...opencode, custom: 'npx opencode', trustedHarness: true }, 'npx opencode'],
  ['a plain shell', { agent: 'shell' }, undefined],
  ['a pane without a process', { agent: 'files', custom: 'ls' }, undefined],
])('starts %s', (_name, spec, expected) => {
  expect(command(spec)).toBe(expected)
})

it('gives the naming prompt to new conversations only', () => {
  const file = join(home, '.yeltocode/name-prompt.txt')
  mkdirSync(join(file, '..'))
  writeFileSync(file, 'name yourself')
  const option = '--append-system-prompt-file'
  expect(command({ sessionId: ID })).toBe(`claude ${option} "${file}" --session-id ${ID}`)
  expect(command({ promptFiles: { plain: '/p', withNaming: '/n' } })).toBe(`claude ${option} "/n"`)
  expect(command({ resume: true })).toBe('claude -c')
})

const OWN = `-c 'default_permissions="own"'`
const READS = '{"filesystem"={"/it\\u0027s"="deny","/cache"="read"},"network"={"enabled"=false},"extends"=":read-only"}'
const READING = `-c 'permissions={"own"=${READS}}'`
const TEAM = `-c 'default_permissions="team"'`
const TEAMS = `-c 'permissions={"team"={"extends"=":workspace","filesystem"={"/it\\u0027s"="deny","/cache"="write"}}}'`

it.each<[string, Partial<AgentLaunchSpec>, string]>([
  ['begins without rights of its own', {}, ''],
  ['goes on without them', { sessionId: ID, sessionExists: true }, ` ${OWN} --cd . resume ${ID}`],
  [
    'goes on where the project has one, which comes first',
    { cwd: 'project', sessionId: ID, sessionExists: true },
    ` ${TEAM} ${TEAMS} --cd . resume ${ID}`,
  ],
  ['edits in a folder of it', { cwd: 'project/app', permissionMode: 'acceptEdits' }, ` -a on-request ${TEAM} ${TEAMS}`],
  [
    'goes on in a folder of it',
    { cwd: 'project/app', codexProfile: 'team', sessionId: ID, sessionExists: true },
    ` ${TEAM} ${TEAMS} --cd . resume ${ID}`,
  ],
  [
    'edits where the project names one that its user lacks',
    { cwd: 'other', permissionMode: 'acceptEdits' },
    ` -a on-request ${OWN}`,
  ],
  ['edits there', { cwd: 'project', permissionMode: 'acceptEdits' }, ` -a on-request ${TEAM} ${TEAMS}`],
  [
    'plans there',
    { cwd: 'project', permissionMode: 'plan' },
    ` ${TEAM} -c 'permissions={"own"=${READS},"team"=${READS}}'`,
  ],
  ['offers the others in place of one that is gone', { sessionId: ID, resume: true }, ` ${OWN} resume`],
  ['edits', { permissionMode: 'acceptEdits' }, ` -a on-request ${OWN}`],
  ['asks', { permissionMode: 'default' }, ` -a on-request ${OWN} ${READING}`],
  ['plans', { permissionMode: 'plan' }, ` ${OWN} ${READING}`],
  ['may do everything', { permissionMode: 'bypassPermissions' }, ' --dangerously-bypass-approvals-and-sandbox'],
])('leaves the user’s own profile of permissions in force for a Codex that %s', (_name, spec, expected) => {
  const profile = '{ extends = ":workspace", filesystem = { "/it\'s" = "deny", "/cache" = "write" } }'
  for (const [folder, name] of [
    ['.codex', 'own'],
    ['project/.codex', 'team'],
  ] as const) {
    mkdirSync(join(home, folder), { recursive: true })
    writeFileSync(
      join(home, folder, 'config.toml'),
      `default_permissions = "${name}"\npermissions.${name} = ${profile}\n`,
    )
  }
  mkdirSync(join(home, 'project/.git'))
  mkdirSync(join(home, 'other/.codex'), { recursive: true })
  writeFileSync(join(home, 'other/.codex/config.toml'), 'default_permissions = "missing"')
  const places = { codexHome: join(home, '.codex'), cwd: join(home, spec.cwd ?? '') }
  expect(command({ agent: 'codex', ...spec, ...places })).toBe(`codex ${TITLE}${expected}`)
})

it.each<[string, string, Partial<AgentLaunchSpec>, string]>([
  ['deleted', '', {}, ` -c 'sandbox_mode="workspace-write"'`],
  ['deleted, in a folder that is not trusted', '', { cwd: undefined }, ` -c 'sandbox_mode="read-only"'`],
  ['deleted, and a sandbox in its place', 'sandbox_mode = "read-only"', {}, ` -c 'sandbox_mode="read-only"'`],
  [
    'deleted, and one of Codex in its place',
    'default_permissions = ":read-only"',
    {},
    ` -c 'default_permissions=":read-only"'`,
  ],
  ['deleted, and a mode for the pane', '', { permissionMode: 'plan' }, ' -s read-only'],
  ['left, and only named no more', 'permissions.own = { extends = ":workspace" }', {}, ''],
  ['never had one but those of Codex', '', { codexProfile: ':workspace' }, ''],
])(
  'has Codex go on in a conversation whose profile of permissions the user has %s',
  (_name, settings, spec, expected) => {
    const codexHome = join(home, '.codex')
    mkdirSync(codexHome)
    writeFileSync(join(codexHome, 'config.toml'), settings)
    const pane = { agent: 'codex', sessionId: ID, sessionExists: true, codexHome, codexProfile: 'own', cwd: '/nowhere' }
    expect(command({ ...pane, ...spec })).toBe(`codex ${TITLE}${expected} --cd . resume ${ID}`)
  },
)

it('has an argument vector for the agents that it builds and for no other command', () => {
  const spec: AgentLaunchSpec = {
    agent: 'codex',
    resume: false,
    sessionExists: false,
    trustedHarness: false,
    shell: 'posix',
    codexHome: '/nowhere',
    cwd: '/nowhere',
    configOverrides: ['b="x y"'],
  }
  const title = 'tui.terminal_title=["app-name","thread-id","thread-title"]'
  expect(launchArgv(settings, spec)).toEqual(['codex', '-c', title, '-c', 'b="x y"'])
  const pane: AgentLaunchSpec = { ...spec, ...opencode2 }
  expect(launchArgv(settings, { ...pane, custom: '"/o c/opencode"' })).toEqual(['/o c/opencode', '--standalone'])
  expect(launchArgv(settings, { ...pane, custom: 'opencode run' })).toBeUndefined()
  expect(launchArgv(settings, { ...spec, custom: 'codex exec' })).toBeUndefined()
})

describe('a shell hands values on as they are', () => {
  it.each(['plain', 'a b', '$HOME `id` $(id)', "it's \\n!", "a\tb\rc'\\", 'привет $x\u0007'])('%j', (value) => {
    const echo = (text: string) => execFileSync('/bin/bash', ['-c', `printf %s ${text}`], { encoding: 'utf8' })
    expect(echo(quoted(value, 'posix').text)).toBe(value)
    expect(echo(shellQuoted(value, 'posix').text)).toBe(value)
    const assignment = shellQuoted(`k="${value}"`, 'posix')
    expect(echo(assignment.text)).toBe(assignment.value)
  })

  it('also where quotes work otherwise', () => {
    expect(quoted("C:\\it's", 'powershell').text).toBe(`"C:\\it's"`)
    expect(quoted("$x'’", 'powershell').text).toBe("'$x''’’'")
    expect(quoted("a\\'", 'fish').text).toBe("'a\\\\\\''")
    expect(quoted('C:\\a$b', 'cmd').text).toBe('"C:\\a$b"')
  })
})
