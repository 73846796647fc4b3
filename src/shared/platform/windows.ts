import { win32 } from 'node:path'
import { defaultDeps } from './deps.ts'
import { isPid, linesOf, pickEnv } from './environment.ts'
import { EXECUTABLE_EXTS } from './executables.ts'
import { ANSWERED } from './login-path.ts'
import { ALL_PROCESSES_BYTES } from './processes.ts'
import { WINDOWS_PROMPTS } from './prompt-patterns.ts'
import type { Environment, Platform, PlatformDeps, ProcessRow } from './types.ts'
import { nameLooksLikeVpn } from './vpn-names.ts'
import { windowsSpawnPlan } from './windows-command.ts'
import { resolveShim } from './windows-shim.ts'

const TASKKILL_MS = 5000
const REGISTRY_MS = 5000
const POWERSHELL_MS = 8000
const ICACLS_MS = 10_000
const USBMUX_MS = 30_000
/** Installers change the registry while we run; two processes of reg.exe for every look-up would be too slow. */
const REGISTRY_CACHE_MS = 60_000

const REGISTRY_KEYS = [
  'HKCU\\Environment',
  'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment',
] as const
const USER_FOLDERS_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

const PROCESS_TABLE_COMMAND =
  "Get-CimInstance Win32_Process | ForEach-Object { '{0}{3}{1}{3}{2}' -f " +
  '$_.ProcessId, $_.ParentProcessId, $_.CommandLine, [char]9 }'

const START_USBMUX_COMMAND =
  '$p = Get-AppxPackage -Name AppleInc.AppleDevices; if ($p) { Invoke-CommandInDesktopPackage ' +
  '-PackageFamilyName $p.PackageFamilyName -AppId AMPDevicesAgent ' +
  "-Command (Join-Path $p.InstallLocation 'AppleMobileDeviceLauncher.exe') }"

const hasExtension = (name: string): boolean => /\.[^./\\]+$/.test(name)
const isExecutable = (name: string): boolean => /\.(?:exe|cmd|bat|com)$/i.test(name)

/** Folders as a search path should hold them: the earliest form of each stays. */
function uniqDirs(folders: readonly string[]): string[] {
  const seen = new Map<string, string>()
  for (const folder of folders) {
    const clean = folder.trim().replace(/[\\/]+$/, '')
    const key = clean.toLowerCase()
    if (clean && !seen.has(key)) seen.set(key, clean)
  }
  return [...seen.values()]
}

/** The text in what reg.exe prints when it is asked for a single value. */
function registryText(output: string, env: Environment): string {
  const text = output.match(/\sREG_(?:EXPAND_)?SZ[^\S\r\n]+(.*)$/m)?.[1] ?? ''
  return text.replace(/%([^%]+)%/g, (written, name: string) => pickEnv(env, name) ?? written)
}

export function parseWindowsProcesses(output: string): ProcessRow[] {
  return output
    .split(/\r?\n/)
    .map((line) => line.split('\t'))
    .map(([pid, ppid, ...cmd]) => ({ pid: Number(pid), ppid: Number(ppid || NaN), cmd: cmd.join('\t').trim() }))
    .filter(({ pid, ppid }) => isPid(pid) && Number.isInteger(ppid))
}

export function createWinPlatform(overrides: Partial<PlatformDeps> = {}): Platform {
  const deps = { ...defaultDeps, ...overrides }
  const { env, run } = deps
  let registryPath: { folders: string[]; readAt: number } | undefined

  const powershell = (command: string, timeoutMs: number, outputLimit?: number) =>
    run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command], { timeoutMs, outputLimit })

  const extraBinDirs = (home: string) => {
    const roaming = pickEnv(env, 'APPDATA') || win32.join(home, 'AppData', 'Roaming')
    const local = pickEnv(env, 'LOCALAPPDATA') || win32.join(home, 'AppData', 'Local')
    return uniqDirs([
      win32.join(home, '.local', 'bin'),
      win32.join(home, '.claude', 'bin'),
      win32.join(roaming, 'npm'),
      win32.join(local, 'pnpm'),
      win32.join(home, '.bun', 'bin'),
      win32.join(home, '.cargo', 'bin'),
      win32.join(home, 'scoop', 'shims'),
      pickEnv(env, 'NVM_SYMLINK') ?? '',
    ])
  }

  const askRegistry = async (key: string, value: string) =>
    registryText(await run('reg.exe', ['query', key, '/v', value], { timeoutMs: REGISTRY_MS }), env)

  async function registryPathDirs(): Promise<string[]> {
    if (registryPath && Date.now() - registryPath.readAt < REGISTRY_CACHE_MS) return registryPath.folders
    const paths = await Promise.all(REGISTRY_KEYS.map((key) => askRegistry(key, 'Path')))
    const folders = uniqDirs(paths.flatMap((path) => path.split(';')))
    registryPath = { folders, readAt: Date.now() }
    return folders
  }

  async function killProcessTrees(pids: readonly number[]) {
    const roots = [...new Set(pids)].filter(isPid)
    if (roots.length === 0) return
    const targets = roots.flatMap((pid) => ['/PID', String(pid)])
    await run('taskkill', [...targets, '/T', '/F'], { timeoutMs: TASKKILL_MS })
  }

  return {
    id: 'win32',
    isWindows: true,
    isMac: false,
    directAgentLaunch: true,

    // What cmd would find there is kept from agents by other means.
    shellPath: async () => undefined,
    shellsSearchWorkingFolder: () => false,
    shellsAnswer: () => false,
    shellEnvironment: () => undefined,
    shellsFind: () => true,

    async shellCommands(names, { shell = '' } = {}) {
      const file = shell.trim() || 'powershell.exe'
      const kind = win32.basename(file.toLowerCase(), '.exe')
      // Bash and the Linux within Windows have programs of their own.
      if (!['cmd', 'powershell', 'pwsh'].includes(kind)) return undefined
      const list = names.map((name) => `'${name}'`).join(',')
      // With the user's profile, which defines them.
      const command = `Get-Command ${list} -ErrorAction SilentlyContinue | ForEach-Object Name; '${ANSWERED}'`
      const asked = kind === 'cmd' ? 'powershell.exe' : file
      const lines = linesOf(await run(asked, ['-NoLogo', '-NonInteractive', '-Command', command]))
      if (!lines.includes(ANSWERED)) return undefined
      // Files come with their extensions.
      return names.filter((name) => lines.some((line) => win32.parse(line.toLowerCase()).name === name))
    },

    async prepareEnvironment() {
      // A second call means that something was installed, which may have changed the PATH.
      registryPath = undefined
      const current = (pickEnv(env, 'PATH') ?? '').split(';')
      const folders = uniqDirs([...current, ...extraBinDirs(deps.homedir()), ...(await registryPathDirs())])
      for (const name of Object.keys(env)) if (name.toLowerCase() === 'path') delete env[name]
      // A relative folder would lead programs that we start in a project to the project's own programs.
      env.PATH = folders.filter((folder) => win32.isAbsolute(folder) || folder.startsWith('%')).join(';')
    },

    defaultShell: (configured, shellEnv = env) => ({
      file: configured?.trim() || pickEnv(shellEnv, 'COMSPEC') || 'powershell.exe',
      args: [],
    }),

    exeName: (base) => (hasExtension(base) ? base : `${base}.exe`),
    extraBinDirs,

    async locate(name, options = {}) {
      const printed = linesOf(await run('where', [name], { timeoutMs: options.timeoutMs, env: options.env ?? env }))
      const bestOf = (paths: readonly string[]) => paths.find(isExecutable) ?? paths[0]
      // It prints question marks for letters that the console's code page lacks, as in many users' names.
      const best = bestOf(printed.filter(deps.existsSync))
      if (best) return best
      const folders = uniqDirs([...extraBinDirs(deps.homedir()), ...(await registryPathDirs())])
      const names = hasExtension(name) ? [name] : ['.exe', '.cmd', '.bat'].map((ext) => name + ext)
      const candidates = names.flatMap((file) => folders.map((folder) => win32.join(folder, file)))
      // Node takes programs from the Microsoft Store for missing: they are links that only the system can follow.
      return candidates.find(deps.existsSync) ?? bestOf(printed) ?? null
    },

    spawnPlan: (bin, args, comSpec) => windowsSpawnPlan(bin, args, comSpec || pickEnv(env, 'ComSpec') || 'cmd.exe'),
    resolveShim: (bin) => resolveShim(bin, deps),

    findExecutable(wanted, searchEnv) {
      const name = wanted.trim()
      if (!name) return null
      if (/[\\/]/.test(name)) return isExecutable(name) && deps.existsSync(name) ? name : null
      const pathExt = (pickEnv(searchEnv, 'PATHEXT') ?? '.COM;.EXE;.BAT;.CMD').split(';')
      const extensions = hasExtension(name) ? [''] : pathExt.map((ext) => ext.trim().toLowerCase())
      const names = extensions.map((ext) => name + ext).filter(isExecutable)
      const folders = uniqDirs([...(pickEnv(searchEnv, 'PATH') ?? '').split(';'), ...extraBinDirs(deps.homedir())])
      const candidates = folders.flatMap((folder) => names.map((file) => win32.join(folder, file)))
      return candidates.find(deps.existsSync) ?? null
    },

    killProcessTree: (pid) => killProcessTrees([pid]),
    killProcessTrees,

    async processCommandLine(pid) {
      if (!isPid(pid)) return ''
      const command = `(Get-CimInstance Win32_Process -Filter 'ProcessId = ${pid}').CommandLine`
      return (await powershell(command, POWERSHELL_MS)).trim()
    },

    async processTable() {
      const output = await powershell(PROCESS_TABLE_COMMAND, POWERSHELL_MS, ALL_PROCESSES_BYTES)
      const rows = parseWindowsProcesses(output)
      return rows.length > 0 ? rows : null
    },

    shellPromptPatterns: () => WINDOWS_PROMPTS,
    looksLikeVpnInterface: nameLooksLikeVpn,
    readClaudeCredentials: async () => null,
    fileManagerName: () => 'Проводник',
    userFolder: (name) => askRegistry(USER_FOLDERS_KEY, name),
    executableExtensions: () => new Set(EXECUTABLE_EXTS),

    /** The installer leaves its uninstaller beside the program; a portable copy has none and can't be replaced. */
    canSelfUpdate: (execPath, productName) =>
      deps.existsSync(win32.join(win32.dirname(execPath), `Uninstall ${productName}.exe`)),

    async restrictToOwner(path) {
      const user = pickEnv(env, 'USERNAME')
      if (!user) return
      const domain = pickEnv(env, 'USERDOMAIN')
      const system = pickEnv(env, 'SystemRoot') || pickEnv(env, 'windir') || 'C:\\Windows'
      const account = domain ? `${domain}\\${user}` : user
      const args = [path, '/inheritance:r', '/grant:r', `${account}:F`]
      await run(win32.join(system, 'System32', 'icacls.exe'), args, { timeoutMs: ICACLS_MS })
    },

    usbmuxAddress: () => ({ host: '127.0.0.1', port: 27_015 }),
    async startUsbmux() {
      await powershell(START_USBMUX_COMMAND, USBMUX_MS)
    },
    iphoneDriverHint: () =>
      'Установите приложение «Устройства Apple» из Microsoft Store (или iTunes) — через него Windows видит iPhone',
  }
}
