import { expect, it } from 'vitest'
import { createWinPlatform } from '#shared/platform'
import { normalizeSettings } from '#shared/programs/settings'
import { DirectLauncher } from './direct-launch.ts'
import { ostrelLaunch } from './guarded-launch.ts'
import type { AgentLaunchSpec } from './launch-command.ts'
import { preparePtyLaunch } from './shell-launch.ts'

const spec: AgentLaunchSpec = {
  agent: 'claude',
  resume: false,
  sessionExists: false,
  trustedHarness: false,
  codexHome: '/nowhere',
  configOverrides: [],
  model: 'opus',
  shell: 'powershell',
}
const settings = normalizeSettings({})
const env = { Path: 'C:\\bin', PATH: 'C:\\bin', ComSpec: 'C:\\cmd.exe', PATHEXT: '.EXE;.CMD' }

function launcher(files: string[], clock = { now: 0 }) {
  const known = new Set(files.map((file) => file.toLowerCase()))
  const platform = createWinPlatform({
    env,
    existsSync: (path) => known.has(path.toLowerCase()),
    readTextSync: () => null,
  })
  return { direct: new DirectLauncher(platform, () => clock.now), known }
}

it('starts an agent program itself, a batch file through the command processor', () => {
  const { direct } = launcher(['C:\\bin\\claude.exe', 'C:\\bin\\gemini.cmd'])
  expect(direct.launch(settings, spec, env)).toMatchObject({ args: ['--model', 'opus'], env: {} })
  const gemini = direct.launch(settings, { ...spec, agent: 'custom', custom: 'Gemini' }, env)
  expect(gemini).toMatchObject({ file: 'C:\\cmd.exe', args: expect.stringMatching(/^\/d \/s \/c "".*gemini\.cmd""$/i) })
  for (const custom of ['gemini -p x', 'opencode run', 'claude']) {
    expect(direct.launch(settings, { ...spec, agent: 'custom', custom }, env)).toBeUndefined()
  }
  expect(direct.launch(settings, { ...spec, agent: 'codex' }, env)).toBeUndefined()
})

it('starts Codex with the options of the user’s command, unless that needs a shell', () => {
  const { direct } = launcher(['C:\\bin\\codex.exe', 'C:\\my bin\\codex.exe'])
  const override = 'a={b="c", d=1}'
  const launch = (codexCmd: string) =>
    direct.launch(normalizeSettings({ codexCmd }), { ...spec, agent: 'codex', configOverrides: [override] }, env)
  const title = expect.stringMatching(/^tui\.terminal_title=\["app-name",/)
  const own = ['-c', title, '--model', 'opus', '-c', override]

  expect(launch('codex --yolo --add-dir "C:\\my data"')).toEqual({
    file: 'C:\\bin\\codex.exe',
    args: ['--yolo', '--add-dir', 'C:\\my data', ...own],
    env: {},
  })
  expect(launch('"C:\\my bin\\codex.exe" --search')).toMatchObject({
    file: 'C:\\my bin\\codex.exe',
    args: ['--search', ...own],
  })
  for (const command of ['codex --cd %TEMP%', 'codex --cd $HOME', 'codex --model="a b"', 'chcp 65001 & codex']) {
    expect(launch(command)).toBeUndefined()
  }
})

it('looks for a program again after half a minute, and at once for a missing one', () => {
  const clock = { now: 0 }
  const { direct, known } = launcher([], clock)
  expect(direct.find('claude', env)).toBeUndefined()
  known.add('c:\\bin\\claude.exe')
  expect(direct.find('claude', env)).toBeDefined()
  known.clear()
  clock.now = 29_999
  expect(direct.find('claude', env)).toBeDefined()
  clock.now = 30_000
  expect(direct.find('claude', env)).toBeUndefined()
})

it('gives a shell its command the way it takes one', () => {
  const resolve = (name: string) => (name === 'aider' ? 'C:\\my bin\\aider.exe' : null)
  const prepare = (file: string, command: string | undefined, args: string[] = []) =>
    preparePtyLaunch({ file, args }, command, resolve)

  const encoded = prepare('C:\\PowerShell\\pwsh.EXE', 'echo «я»')
  expect(encoded).toMatchObject({
    args: ['-NoLogo', '-NoExit', '-EncodedCommand', expect.any(String)],
    launchCmd: null,
  })
  expect(Buffer.from(encoded.args[3]!, 'base64').toString('utf16le')).toBe('echo «я»')
  expect(prepare('pwsh', 'ls', ['-NoProfile'])).toEqual({ args: ['-NoProfile'], launchCmd: 'ls' })

  const inCmd = (command: string) => prepare('C:\\cmd.exe', command).args
  expect(inCmd(' aider --x')).toBe('/s /k " "C:\\my bin\\aider.exe" --x"')
  for (const command of ['aider&calc', '.\\aider', '"aider" x', 'other x'])
    expect(inCmd(command)).toBe(`/s /k "${command}"`)
  expect(prepare('cmd', 'a\nb')).toEqual({ args: [], launchCmd: 'a\nb' })
  expect(prepare('/bin/zsh', 'ls', ['-l'])).toEqual({ args: ['-l'], launchCmd: 'ls' })
  expect(prepare('cmd', undefined)).toEqual({ args: [], launchCmd: null })
})

it('starts programs through the broker of the protected network, and only through the real one', () => {
  const broker = 'C:\\app\\YeltoOstrelGuard.exe'
  const owner = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'
  const guard = { YELTO_OSTREL_OWNER: owner, YELTO_OSTREL_BROKER: broker }
  expect(ostrelLaunch('a', ['b'], {})).toEqual({ file: 'a', args: ['b'] })
  expect(ostrelLaunch('a', ['b', 'c'], guard)).toEqual({ file: broker, args: ['launch', owner, 'a', 'b', 'c'] })
  expect(ostrelLaunch('a', '/s /k "b"', guard)).toEqual({ file: broker, args: ['launch-raw', owner, 'a', '/s /k "b"'] })
  expect(ostrelLaunch(broker.toUpperCase(), ['b'], guard).args).toEqual(['b'])
  for (const wrong of [
    { YELTO_OSTREL_BROKER: 'C:\\evil.exe' },
    { YELTO_OSTREL_OWNER: 'me' },
    { YELTO_OSTREL_OWNER: '' },
  ]) {
    expect(() => ostrelLaunch('a', [], { ...guard, ...wrong })).toThrow('Системный компонент Ostrel не подтверждён')
  }
})
