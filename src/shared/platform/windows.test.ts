import { expect, test, vi } from 'vitest'
import { decodeOutput } from './deps.ts'
import { pickEnv } from './environment.ts'
import type { PlatformDeps } from './types.ts'
import { createWinPlatform, parseWindowsProcesses } from './windows.ts'
import { quoteCmdArg } from './windows-command.ts'
import { resolveShim } from './windows-shim.ts'

const HOME = 'C:\\Users\\me'

const windows = (files: string[], overrides: Partial<PlatformDeps> = {}) =>
  createWinPlatform({
    env: {},
    homedir: () => HOME,
    run: async () => '',
    existsSync: (path) => files.includes(path),
    readTextSync: () => null,
    ...overrides,
  })

test('variables are found in any letter case, the exact name first', () => {
  expect(pickEnv({ Path: 'a' }, 'PATH')).toBe('a')
  expect(pickEnv({ Path: 'a', PATH: 'b' }, 'PATH')).toBe('b')
  expect(pickEnv({}, 'PATH')).toBeUndefined()
})

test('PATH becomes one variable of the process, the usual places and the registry', async () => {
  const env: Record<string, string> = { Path: 'C:\\Bin\\;.;node_modules\\.bin;c:\\bin; ', USERPROFILE: HOME }
  const run = async (_: string, [, key]: readonly string[]) =>
    key === 'HKCU\\Environment' ? '\r\nHKCU\r\n    Path    REG_EXPAND_SZ    %userprofile%\\Tools;%NOT_SET%\\x\r\n' : ''
  await windows([], { env, run }).prepareEnvironment()
  expect(Object.keys(env)).toEqual(['USERPROFILE', 'PATH'])
  const folders = env.PATH!.split(';')
  expect(folders.slice(0, 2)).toEqual(['C:\\Bin', `${HOME}\\.local\\bin`])
  expect(folders.slice(-2)).toEqual([`${HOME}\\Tools`, '%NOT_SET%\\x'])
})

test('the desktop is where OneDrive has moved it', async () => {
  const printed = '\r\nHKCU\r\n    Desktop    REG_EXPAND_SZ    %USERPROFILE%\\OneDrive\\Рабочий стол\r\n\r\n'
  const run = async (_: string, args: readonly string[]) => (args.at(-1) === 'Desktop' ? printed : '')
  const system = windows([], { env: { USERPROFILE: HOME }, run })
  expect(await system.userFolder?.('Desktop')).toBe(`${HOME}\\OneDrive\\Рабочий стол`)
  expect(await system.userFolder?.('Personal')).toBe('')
})

test('a program that is installed later is found by everybody once the environment is prepared again', async () => {
  const git = 'C:\\Program Files\\Git\\cmd\\git.exe'
  const env: Record<string, string> = { PATH: 'C:\\Bin' }
  let registry = ''
  const system = windows([git], { env, run: async () => registry })
  await system.prepareEnvironment()
  expect([system.findExecutable('git', env), await system.locate('git')]).toEqual([null, null])
  registry = '    Path    REG_SZ    C:\\Program Files\\Git\\cmd\r\n'
  await system.prepareEnvironment()
  expect([system.findExecutable('git', env), system.findExecutable('node', env)]).toEqual([git, null])
})

test.each([
  ['codex', ['C:\\a\\codex.ps1', 'C:\\b\\codex.cmd', 'C:\\b\\codex.exe'], 'C:\\b\\codex.exe'],
  ['codex', ['C:\\a\\codex.cmd', 'C:\\b\\codex.exe'], 'C:\\a\\codex.cmd'],
  ['python3.11', ['C:\\a\\python3.11'], null],
  ['C:\\x\\tool.exe', ['C:\\x\\tool.exe'], 'C:\\x\\tool.exe'],
  ['.\\tool', ['.\\tool'], null],
  ['claude', [`${HOME}\\.local\\bin\\claude.exe`], `${HOME}\\.local\\bin\\claude.exe`],
  [' ', [], null],
])('the program %s among %j is %s', (name, files, expected) => {
  const env = { Path: 'C:\\a;C:\\b', PATHEXT: '.COM;.EXE;.BAT;.CMD;.PS1' }
  expect(windows(files).findExecutable(name, env)).toBe(expected)
})

test.each([
  ['', 'powershell.exe', ['claude', 'codex']],
  ['C:\\Windows\\System32\\cmd.exe', 'powershell.exe', ['claude', 'codex']],
  ['C:\\Program Files\\PowerShell\\7\\pwsh.exe', 'C:\\Program Files\\PowerShell\\7\\pwsh.exe', ['claude', 'codex']],
  // They have programs of their own, which Windows doesn't know.
  ['wsl.exe', undefined, undefined],
  ['C:\\Program Files\\Git\\bin\\bash.exe', undefined, undefined],
])('of the commands that the shell %j knows tells %s', async (shell, asked, known) => {
  const run = vi.fn(async (_file: string, args: readonly string[]) => {
    const [end] = args.at(-1)?.match(/\w+(?='$)/) ?? []
    return `claude\r\nCodex.ps1\r\n${end}\r\n`
  })
  expect(await windows([], { run }).shellCommands(['claude', 'codex', 'kimi'], { shell })).toEqual(known)
  expect(run.mock.calls[0]?.[0]).toBe(asked)
  expect(await windows([]).shellCommands(['claude'])).toBeUndefined()
})

test('locate prefers what the system can start, then looks where installers put things', async () => {
  const listed = windows(['C:\\npm\\claude', 'C:\\npm\\claude.cmd'], {
    run: async () => 'C:\\npm\\claude\r\nC:\\npm\\claude.cmd\r\n',
  })
  expect(await listed.locate('claude')).toBe('C:\\npm\\claude.cmd')
  const npm = `${HOME}\\AppData\\Roaming\\npm\\claude.cmd`
  expect(await windows([npm]).locate('claude')).toBe(npm)
  const garbled = async () => 'C:\\Users\\??\\AppData\\Roaming\\npm\\claude.cmd\r\n'
  expect(await windows([npm], { run: garbled }).locate('claude')).toBe(npm)
  const fromStore = `${HOME}\\AppData\\Local\\Microsoft\\WindowsApps\\codex.exe`
  expect(await windows([], { run: async () => `${fromStore}\r\n` }).locate('codex')).toBe(fromStore)
  expect(await windows([]).locate('claude')).toBeNull()
})

test.each([
  ['', '""'],
  ['a\\b', '"a\\b"'],
  ['a"b', '"a\\"b"'],
  ['a\\"b', '"a\\\\\\"b"'],
  ['c:\\dir\\', '"c:\\dir\\\\"'],
])('%s is quoted as %s', (arg, quoted) => {
  expect(quoteCmdArg(arg)).toBe(quoted)
})

/** One reading of a line by the command interpreter: variables first, then carets outside quotes. */
function interpret(line: string, variables: boolean): { text: string; acted: string[] } {
  const value = (name: string) => (/^cd:~,$/.test(name) ? '' : /^PATH(:.*)?$/.test(name) ? 'EXPANDED' : undefined)
  const expanded = variables ? line.replace(/%([^%]+)%/g, (written, name) => value(name) ?? written) : line
  const acted: string[] = []
  let text = ''
  let quoted = false
  for (let at = 0; at < expanded.length; at++) {
    let char = expanded[at]!
    if (char === '"') quoted = !quoted
    else if (char === '^' && !quoted) char = expanded[++at] ?? ''
    else if (!quoted && /[&|<>()]/.test(char)) acted.push(char)
    text += char
  }
  return { text, acted }
}

test.each(['plain', 'two words', '" & calc & "', '%PATH%', '%PATH:~0,1%', '100%', 'a^b!c(d)|e>f<g', 'end\\'])(
  'a batch file passes on %s literally',
  (arg) => {
    const plan = windows([]).spawnPlan('C:\\R&D 100%\\tool.CMD', ['first', arg], 'C:\\cmd.exe')
    expect(plan).toMatchObject({ bin: 'C:\\cmd.exe', verbatim: true, args: ['/d', '/s', '/c', expect.any(String)] })
    const line = plan.args[3]!.slice(1, -1)
    const first = interpret(line, true)
    const path = '"C:\\R&D 100%\\tool.CMD" '
    expect(first.text.startsWith(path)).toBe(true)
    const second = interpret(first.text.slice(path.length), false)
    expect(second.text).toBe(`"first" ${quoteCmdArg(arg)}`)
    expect([...first.acted, ...second.acted]).toEqual([])
  },
)

test('other programs start as they are', () => {
  expect(windows([]).spawnPlan('C:\\x\\tool.exe', ['a b'])).toEqual({
    bin: 'C:\\x\\tool.exe',
    args: ['a b'],
    verbatim: false,
  })
  expect(windows([]).exeName('claude')).toBe('claude.exe')
  expect(windows([]).exeName('tool.cmd')).toBe('tool.cmd')
})

test('the real program behind a launcher script', () => {
  const plain = '@ECHO off\r\n"%dp0%\\node_modules\\x\\claude.exe"   %*\r\n'
  const codex = '"%_prog%"  "%dp0%\\node_modules\\@openai\\codex\\bin\\codex.js" %*\r\n'
  const vendor = 'C:\\npm\\node_modules\\@openai\\codex-win32-arm64\\vendor\\aarch64-pc-windows-msvc\\bin\\codex.exe'
  const find = (text: string, files: string[], bin = 'C:\\npm\\x.cmd') =>
    resolveShim(bin, { readTextSync: () => text, existsSync: (path) => files.includes(path) }, 'arm64')
  const target = 'C:\\npm\\node_modules\\x\\claude.exe'
  expect(find(plain, [target])).toEqual({ bin: target })
  expect(find(plain, [])).toBeNull()
  expect(find(plain + ' '.repeat(5000), [target])).toBeNull()
  expect(find(plain, [target], 'C:\\npm\\x.bat')).toBeNull()
  expect(find(codex, [vendor])).toEqual({
    bin: vendor,
    env: { CODEX_MANAGED_PACKAGE_ROOT: 'C:\\npm\\node_modules\\@openai\\codex', CODEX_MANAGED_BY_NPM: '1' },
  })
})

// Older versions of Volta have programs as launchers.
test.each(['codex.cmd', 'codex.exe'])('Codex starts without the launcher %s of Volta', (name) => {
  const image = 'C:\\Volta\\tools\\image\\packages\\@openai\\codex'
  const root = `${image}\\node_modules\\@openai\\codex`
  const program = `${root}\\node_modules\\@openai\\codex-win32-x64\\vendor\\x86_64-pc-windows-msvc\\bin\\codex.exe`
  const texts: Record<string, string> = {
    'C:\\Volta\\bin\\codex.cmd': '@echo off\r\nvolta run %~n0 %*\r\n',
    'C:\\Volta\\bin\\gemini.cmd': '@echo off\r\nvolta run %~n0 %*\r\n',
    [`${image}\\codex.cmd`]: '"%_prog%"  "%dp0%\\node_modules\\@openai\\codex\\bin\\codex.js" %*\r\n',
  }
  const readTextSync = (path: string) => texts[path] ?? null
  const find = (launcher: string, files: string[]) => {
    const existsSync = (path: string) => path in texts || files.includes(path)
    return resolveShim(`C:\\Volta\\bin\\${launcher}`, { readTextSync, existsSync }, 'x64')
  }
  expect(find(name, [program])).toEqual({
    bin: program,
    env: { CODEX_MANAGED_PACKAGE_ROOT: root, CODEX_MANAGED_BY_NPM: '1' },
  })
  expect([find(name, []), find('gemini.cmd', [program])]).toEqual([null, null])
})

test('one taskkill ends all trees', async () => {
  const run = vi.fn(async () => '')
  const layer = windows([], { run })
  await layer.killProcessTrees([1, 2, 3])
  expect(run.mock.calls).toEqual([
    ['taskkill', ['/PID', '1', '/PID', '2', '/PID', '3', '/T', '/F'], { timeoutMs: 5000 }],
  ])
})

test('process rows, and Cyrillic names in the code page of the console', () => {
  expect(parseWindowsProcesses('4\t0\t\r\n12\t4\tnode.exe a\tb \r\n0\t0\t\r\nsecond line\r\n')).toEqual([
    { pid: 4, ppid: 0, cmd: '' },
    { pid: 12, ppid: 4, cmd: 'node.exe a\tb' },
  ])
  expect(decodeOutput(Uint8Array.of(0x88, 0xa2, 0xa0, 0xad), true)).toBe('Иван')
  expect(decodeOutput(Buffer.from('Иван'), true)).toBe('Иван')
})
