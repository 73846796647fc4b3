import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { learnShellHomes } from '#main/base/platform'
import type { SpawnExtras, SpawnOptions } from '#main/programs/terminals'
import { createWinPlatform, platform as systemPlatform } from '#shared/platform'
import { normalizeSettings } from '#shared/programs/settings'
import { chainedCodexNotify, codexNotifyOverride } from './codex-notify.ts'
import { type LaunchServices, launchServices } from './launch-services.ts'
import { createBuildSpawnSpec } from './spawn-spec.ts'

const ID = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'spawn-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('YELTO_PROFILE', 'default')
  for (const name of ['YELTO_DATA_DIR', 'CLAUDE_CONFIG_DIR']) vi.stubEnv(name, undefined)
})
afterEach(() => void vi.unstubAllEnvs())

const build = (
  options: Partial<SpawnOptions>,
  extras: Partial<SpawnExtras> = {},
  services: Partial<LaunchServices> = {},
  settings: object = {},
  platform = systemPlatform,
) =>
  createBuildSpawnSpec({ ...launchServices({ storedSecretEnv: () => ({}) }), ...services }, platform)(
    { paneId: 'p1', workspaceId: 'w1', cwd: home, agent: 'shell', ...options },
    normalizeSettings({ shell: '/bin/bash', ...settings }),
    { env: {}, settingsEnv: {}, configOverrides: [], ...extras },
  )

it('opens a plain shell in the home folder when the folder of the pane is gone', () => {
  const spec = build({ agent: 'claude', cwd: '/no/such' })
  expect(spec).toMatchObject({ file: '/bin/bash', args: ['-l'], cwd: home, launchCmd: null, agentCommand: null })
  expect(spec.missingDirNote).toBe(
    '\x1b[33m⚠ Папка «/no/such» не найдена на этом компьютере.\r\n' +
      `  Терминал открыт в ${home}. Если проект на внешнем диске, подключите его и перезапустите панель.\r\n` +
      '  Если проект переехал, закройте её и откройте его новым воркспейсом.\x1b[0m\r\n',
  )
  expect(spec.env).not.toHaveProperty('NoDefaultCurrentDirectoryInExePath')
})

it('finds the shell of the user on Windows by its bare name', () => {
  vi.stubEnv('PATH', 'C:\\Bin;C:\\PS7')
  const windows = createWinPlatform({ existsSync: (path) => path === 'C:\\PS7\\pwsh.exe' })
  const started = (shell: string) => build({}, {}, {}, { shell }, windows).file
  const found = 'C:\\PS7\\pwsh.exe'
  expect(['pwsh', found, 'from-store'].map(started)).toEqual([found, found, 'from-store.exe'])
})

it('layers the environment: secrets below the network, both below the pane’s own variables', () => {
  vi.stubEnv('http_proxy', 'user')
  vi.stubEnv('POWERSHELL_UPDATECHECK', 'Default')
  vi.stubEnv('COLORTERM', undefined)
  vi.stubEnv('claude_code_session_id', 'outer')
  const services = { storedSecretEnv: () => ({ API_KEY: 'k', HTTP_PROXY: 'library', YELTO_PANE_ID: 'library' }) }
  const guard = { env: { HTTP_PROXY: 'guard', CLAUDE_CONFIG_DIR: '/account' } }
  const { env } = build({ agent: 'claude' }, guard, services)
  expect(env).toMatchObject({
    HTTP_PROXY: 'guard',
    CLAUDE_CONFIG_DIR: '/account',
    API_KEY: 'k',
    POWERSHELL_UPDATECHECK: 'Default',
    COLORTERM: 'truecolor',
    CLAUDE_CODE_DISABLE_AGENT_VIEW: '1',
    YELTO_PANE_ID: 'p1',
    YELTO_WORKSPACE_ID: 'w1',
    YELTO_PROFILE: 'default',
    YELTO_BROWSER_TOKEN: '',
    YELTO_CONTROL_FILE: join(home, '.yeltocode/control.json'),
    YELTO_PICTURES: ['pasted', 'shots'].map((name) => join(home, '.yeltocode', name)).join(delimiter),
    YELTO_TITLE_CMD: join(home, '.yeltocode/yelto-title.mjs'),
  })
  expect(env).not.toHaveProperty('http_proxy')
  expect(env).not.toHaveProperty('claude_code_session_id')
  expect(build({}, {}, services).env).not.toHaveProperty('API_KEY')
})

it('resumes a Codex session that was repaired or is in use, and starts anew on one that cannot be repaired', () => {
  const resumed = (failure?: string) => {
    const repairCodexSessionProvider = () => {
      if (failure) throw new Error(failure)
    }
    const services = { findCodexRollout: () => '/rollout', repairCodexSessionProvider }
    return build({ agent: 'codex', agentSessionId: ID }, {}, services).launchCmd?.endsWith(` resume ${ID}`)
  }
  expect([undefined, 'database is locked', 'the file is busy', 'EACCES'].map(resumed)).toEqual([
    true,
    true,
    true,
    false,
  ])
})

it('gives Codex its overrides in order, and no browser token but that of its launch', () => {
  vi.stubEnv('YELTO_BROWSER_TOKEN', 'inherited')
  const { launchCmd, env } = build({ agent: 'codex' }, { configOverrides: ['a=1', ' ', 'b=1'] })
  expect(launchCmd).toMatch(/-c "a=1" -c "b=1" -c 'notify=\["\/bin\/sh",.*\]'$/)
  expect(env.YELTO_BROWSER_TOKEN).toBe('')
  expect(build({ agent: 'codex' }, { env: { YELTO_BROWSER_TOKEN: 't' } }).env.YELTO_BROWSER_TOKEN).toBe('t')
  expect(existsSync(join(home, '.yeltocode/yelto-codex-hook.mjs'))).toBe(false)
})

it('tells a Codex conversation that goes on what has changed, once', () => {
  const note = join(home, 'new.txt')
  writeFileSync(note, 'Работай здесь.')
  const { launchCmd } = build({ agent: 'codex' }, { resumeNoteFile: note })
  expect(launchCmd).toContain('hooks.SessionStart=[{matcher="resume"')
  const script = join(home, '.yeltocode/yelto-codex-hook.mjs')
  const env = { ...process.env, YELTO_PANE_ID: 'p1' }
  const hear = () => execFileSync(process.execPath, [script, 'SessionStart', note], { env, encoding: 'utf8' })
  expect([hear(), hear()]).toEqual(['Работай здесь.', ''])
})

it('keeps the notify program that holds, and steps back from one that it does not understand', () => {
  expect(chainedCodexNotify('notify = ["a", "b"]', ['x=1'])).toEqual(['a', 'b'])
  expect(chainedCodexNotify('notify = ["a"]', ['notify=["c"]', 'x=1'])).toEqual(['c'])
  expect(chainedCodexNotify('', [])).toEqual([])
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  mkdirSync(join(home, '.codex'))
  writeFileSync(join(home, '.codex/config.toml'), 'notify = "say"')
  expect(codexNotifyOverride(join(home, '.codex'), [])).toBeUndefined()
  expect(codexNotifyOverride(join(home, 'none'), ['not toml'])).toBeUndefined()
  expect(warn).toHaveBeenCalledTimes(2)
  warn.mockRestore()
})

it.each([
  ['trusted', undefined, false],
  ['a stranger’s', { elsewhere: '/', path: '/bin' }, true],
])('has Codex go on under the project’s own profile of permissions only where that is %s', (_, untrusted, isOwn) => {
  const cwd = join(home, 'project')
  for (const [folder, name] of Object.entries({ [home]: 'own', [cwd]: 'team' })) {
    mkdirSync(join(folder, '.codex'), { recursive: true })
    writeFileSync(join(folder, '.codex/config.toml'), `default_permissions = "${name}"\n[permissions.${name}]`)
  }
  const services = { findCodexRollout: () => 'rollout', repairCodexSessionProvider: () => {} }
  const { launchCmd } = build({ agent: 'codex', cwd, agentSessionId: ID }, { untrusted }, services as object)
  expect(launchCmd).toContain(`resume ${ID}`)
  expect(launchCmd?.includes('default_permissions="own"')).toBe(isOwn)
})

it('leaves the user’s notify program what he has loaded into Codex, such as a proxy', () => {
  const seen = join(home, 'seen')
  const script = `printf '%s|' "$LD_PRELOAD" "$NODE_OPTIONS" > '${seen}'`
  const override = codexNotifyOverride(home, [`notify=${JSON.stringify(['/bin/sh', '-c', script])}`])
  const [command = '', ...args] = JSON.parse(override?.replace('notify=', '') ?? '[]') as string[]
  const loaded = { LD_PRELOAD: 'libc.so.6', NODE_OPTIONS: '--require ./tracing.cjs' }
  execFileSync(command, [...args, '{}'], { env: { ...process.env, ...loaded } })
  expect(readFileSync(seen, 'utf8')).toBe('libc.so.6|--require ./tracing.cjs|')
})

it('starts a batch file of the user on Windows with nothing that its interpreter would act on', () => {
  codexNotifyOverride(home, [])
  const seen = join(home, 'seen')
  const interpreter = join(home, 'interpreter')
  writeFileSync(interpreter, `#!/bin/sh\nprintf '%s\\n' "$@" > '${seen}'\n`, { mode: 0o755 })
  writeFileSync(join(home, 'tell.cmd'), '')
  const command = Buffer.from('["tell","a b"]').toString('base64')
  const notification = JSON.stringify({ type: 'x', text: '%PATH%" & calc «я»' })
  const env = { ...process.env, PATHEXT: '.EXE;.CMD', PATH: `/none;${home}`, ComSpec: interpreter }
  execFileSync(process.execPath, [join(home, '.yeltocode/yelto-codex-notify.mjs'), command, notification], { env })

  const [d, s, c, line = ''] = readFileSync(seen, 'utf8').trimEnd().split('\n')
  expect([d, s, c]).toEqual(['/d', '/s', '/c'])
  const [, told = ''] = line.match(/^""[^"]+tell\.cmd" "a b" "(\{.*\})""$/) ?? []
  expect(told).not.toMatch(/[%&<>|^()!]/)
  expect(JSON.parse(told.replaceAll('""', '"'))).toEqual(JSON.parse(notification))
})

it.each([
  ['/bin/bash', 'bash'],
  ['/bin/sh', 'sh'],
])('startup files of %s do not change what the launch has decided', (shell, name) => {
  vi.stubEnv('SAME', 'same')
  const pinnedEnv = { HTTPS_PROXY: 'http://127.0.0.1:7', KEY: '', CODEX_HOME: `${home}/it's "own"`, SAME: 'same' }
  const command = `printf '%s|' "$HTTPS_PROXY" "$KEY" "$CODEX_HOME" "$YELTO_LAUNCH_ENV"`
  const custom = { agent: 'custom', customCommand: command }
  const { launchCmd, env } = build(custom, { env: pinnedEnv, pinnedEnv }, {}, { shell })
  expect(launchCmd).not.toContain('127.0.0.1')
  const startup = 'export HTTPS_PROXY=other KEY=other CODEX_HOME=other; '
  expect(execFileSync(name, ['-c', startup + launchCmd], { env, encoding: 'utf8' })).toBe(
    `http://127.0.0.1:7||${home}/it's "own"||`,
  )
  expect(build(custom, { env: pinnedEnv, pinnedEnv: { SAME: 'same' } }).launchCmd).toBe(command)

  // In a project direnv may name another folder than the start files.
  learnShellHomes({ CODEX_HOME: home })
  onTestFinished(() => learnShellHomes({}))
  expect(build(custom, { env: pinnedEnv, pinnedEnv: { CODEX_HOME: home } }).launchCmd).toBe(command)
})

const fish = systemPlatform.findExecutable('fish', process.env)
it.each(['bash', 'sh', ...(fish ? ['fish'] : [])])(
  'startup files of %s send an account’s login to no other vendor',
  (name) => {
    const login: Record<string, string> = { CLAUDE_CODE_OAUTH_TOKEN: 'own', ANTHROPIC_AUTH_TOKEN: '' }
    const names = ['ANTHROPIC_BASE_URL', 'ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_MODEL', 'CLAUDE_CODE_OAUTH_TOKEN']
    for (const each of names) vi.stubEnv(each, undefined)
    const pane = { agent: 'custom', customCommand: `printf "%s|" ${names.map((each) => `"$${each}"`).join(' ')}` }
    function seenAfter(startup: string, given = login) {
      const { launchCmd, env } = build(pane, { env: given, pinnedEnv: given }, {}, { shell: `/bin/${name}` })
      const line = `export ANTHROPIC_MODEL=m ${startup}; ${launchCmd}`
      return execFileSync(name, ['-c', line], { env, encoding: 'utf8' })
    }
    expect(seenAfter('ANTHROPIC_BASE_URL=other ANTHROPIC_AUTH_TOKEN=key')).toBe('|||own|')
    // Without a key of its own the address is only another way to the same vendor.
    expect(seenAfter('ANTHROPIC_BASE_URL=other')).toBe('other||m|own|')
    const withHelper = { ...login, ANTHROPIC_BASE_URL: '' }
    expect(seenAfter('ANTHROPIC_BASE_URL=other', withHelper)).toBe('|||own|')
    expect(seenAfter('', withHelper)).toBe('||m|own|')
  },
)

it.each(['bash', 'sh'])('startup files of %s open no tmux for an agent, which knows nothing of that', (name) => {
  for (const each of ['TMUX', 'STY', 'ZELLIJ', 'BYOBU_DISABLE']) vi.stubEnv(each, undefined)
  const startup = `
    for each in "$TMUX" "$STY" "$ZELLIJ"; do [ -z "$each" ] && exec echo opened; done
    [ -n "$TMUX" ] && export TERM=screen
  `
  const answering = { ...systemPlatform, shellsAnswer: () => true }
  const seen = `"\${TMUX-none} \${STY-none} \${ZELLIJ-none} \${BYOBU_DISABLE-none} $TERM"`
  const pane = { agent: 'custom', customCommand: `echo ${seen}` }
  const started = () => {
    const { launchCmd, env } = build(pane, {}, {}, { shell: `/bin/${name}` }, answering)
    return execFileSync(name, ['-c', `${startup}\n${launchCmd}`], { env, encoding: 'utf8' })
  }
  expect(started()).toBe('none none none none xterm-256color\n')
  // The application was started there.
  vi.stubEnv('TMUX', '/tmp/own,1,0')
  expect(started()).toBe('/tmp/own,1,0 none none none xterm-256color\n')
  vi.stubEnv('TMUX', undefined)
  expect(build({}, {}, {}, {}, answering).env).not.toHaveProperty('TMUX')
  // Its startup files may end in a shell such as elvish, which would refuse the whole line.
  const unknown = build({ agent: 'custom', customCommand: 'npm start' })
  expect(unknown.launchCmd).toBe('npm start')
  expect(unknown.env).not.toHaveProperty('TMUX')
})

it.runIf(fish).each(['/bin/bash', '/usr/bin/fish'])('startup files of %s may end in fish', (shell) => {
  for (const each of ['TMUX', 'NO_PROXY', 'no_proxy']) vi.stubEnv(each, undefined)
  const pane = { agent: 'custom', customCommand: 'set -q TMUX; or echo "$KEY $NO_PROXY"' }
  const platform = { ...systemPlatform, shellsAnswer: () => true }
  const { launchCmd, env } = build(pane, { pinnedEnv: { KEY: 'own' } }, {}, { shell }, platform)
  expect(execFileSync(fish!, ['-c', launchCmd!], { env: { ...env, KEY: 'other' }, encoding: 'utf8' })).toBe(
    'own localhost,127.0.0.1,::1\n',
  )
})

it.each([
  ['bash', '', 'localhost,127.0.0.1,::1'],
  ['sh', 'export no_proxy=.corp; ', '.corp,localhost,127.0.0.1,::1'],
  ['bash', 'export no_proxy="*"; ', '*'],
])('in %s our tools are asked directly after "%s"', (name, startup, wanted) => {
  for (const each of ['NO_PROXY', 'no_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(each, undefined)
  const { launchCmd, env } = build(
    { agent: 'codex' },
    { env: { YELTO_BROWSER_TOKEN: 't' } },
    {},
    { shell: `/bin/${name}` },
  )
  const seen = `codex() { echo "\${NO_PROXY-} \${no_proxy-} $YELTO_BROWSER_TOKEN"; }; set -u; ${startup}${launchCmd}`
  const [upper = '', lower = '', token] = execFileSync(name, ['-c', seen], { env, encoding: 'utf8' })
    .trimEnd()
    .split(' ')
  expect([upper, lower, token]).toEqual([wanted === '*' ? '' : wanted, wanted, 't'])

  vi.stubEnv('http_proxy', 'http://proxy')
  expect(build({ agent: 'claude' }).env.NO_PROXY).toBe('localhost,127.0.0.1,::1')
  expect(build({}).env).not.toHaveProperty('NO_PROXY')
})

it('our services are asked directly past a proxy of the program’s settings, also where nothing is set in the typed line', () => {
  for (const each of ['NO_PROXY', 'no_proxy', 'HTTP_PROXY', 'http_proxy']) vi.stubEnv(each, undefined)
  const told = (shell: string, platform = systemPlatform) =>
    build({ agent: 'claude' }, {}, {}, { shell }, platform).env.NO_PROXY
  const [loopback, windows] = ['localhost,127.0.0.1,::1', createWinPlatform({ existsSync: () => true })]
  expect([told('/bin/bash'), told('/bin/nu'), told('pwsh', windows)]).toEqual([undefined, loopback, loopback])
})

it.each(['bash', 'sh'])(
  'an agent in %s goes by the PATH that his shell makes for a project, except a stranger’s',
  (name) => {
    const put = (folder: string, program: string, text: string) => {
      mkdirSync(join(home, folder), { recursive: true })
      writeFileSync(join(home, folder, program), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
    }
    put('own', 'claude', 'echo own claude\nhelper')
    put('own', 'helper', 'echo own helper')
    put('project/node_modules/.bin', 'helper', 'echo the project’s helper')
    const cwd = join(home, 'project')
    const his = process.env.PATH
    vi.stubEnv('PATH', `${home}/own:${his}`)
    const platform = { ...systemPlatform, shellsSearchWorkingFolder: () => true, shellsFind: () => false }
    const started = (extras: Partial<SpawnExtras>) => {
      const { launchCmd, env } = build({ agent: 'claude', cwd }, extras, {}, { shell: `/bin/${name}` }, platform)
      const startup = `PATH="node_modules/.bin:${his}"\n`
      return execFileSync(name, ['-c', `${startup}${launchCmd}\nhelper`], { env, cwd, encoding: 'utf8' })
    }
    expect(started({})).toBe('own claude\nthe project’s helper\nthe project’s helper\n')
    const untrusted = { elsewhere: home, path: process.env.PATH! }
    expect(started({ untrusted })).toBe('own claude\nown helper\nthe project’s helper\n')
    const own = { agent: 'custom', customCommand: 'npm start' }
    expect(build(own, { untrusted }, {}, {}, platform).launchCmd).toBe('npm start')
  },
)

it('hides a skill from the panes that are out of its reach', () => {
  const skill = join(home, '.agents/skills/review/SKILL.md')
  for (const file of [skill, join(home, '.claude/skills/review/SKILL.md')]) {
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, '')
  }
  const rule = { mode: 'selected', workspaceIds: ['w2'], paneIds: [] }
  mkdirSync(join(home, '.yeltocode'))
  writeFileSync(join(home, '.yeltocode/skill-reach.json'), JSON.stringify({ rules: { 'user:review': rule } }))

  const file = join(home, '.yeltocode/pane-skills/p1.json')
  expect(build({ agent: 'claude' }).agentCommand).toBe(`claude --settings "${file}"`)
  expect(readFileSync(file, 'utf8')).toBe('{\n  "skillOverrides": {\n    "review": "off"\n  }\n}\n')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(build({ agent: 'codex' }).agentCommand).toContain(` -c "skills.config=[{path='${skill}',enabled=false}]"`)

  expect(build({ agent: 'claude', workspaceId: 'w2' }).agentCommand).toBe('claude')
  expect(existsSync(file)).toBe(false)
  expect(build({ agent: 'codex', workspaceId: 'w2' }).agentCommand).not.toContain('skills.config')
})
