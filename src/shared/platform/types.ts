export type Environment = Record<string, string | undefined>

export interface RunOptions {
  /** 5000 when not given */
  timeoutMs?: number
  /** more output counts as none; a megabyte when not given */
  outputLimit?: number
  env?: Environment
  cwd?: string
  /** starts the program away from our terminal: an interactive shell would otherwise stop itself or us */
  ownSession?: boolean
}

/** What the layer asks of the system beneath it. */
export interface PlatformDeps {
  /** by default the process's own, so that what `prepareEnvironment` completes is inherited by every child */
  env: Environment
  homedir(): string
  /** The standard output of a program that ended with code 0; '' after anything else. Never rejects. */
  run(file: string, args: readonly string[], options?: RunOptions): Promise<string>
  existsSync(path: string): boolean
  /** whether a file is there that this user may run */
  isProgram(path: string): Promise<boolean>
  /** the names in a folder; none when it can't be read */
  listSync(path: string): string[]
  readTextSync(path: string): string | null
  kill(pid: number, signal: NodeJS.Signals): void
}

export interface ShellLaunch {
  file: string
  args: string[]
}

export interface LaunchPlan {
  bin: string
  args: string[]
  /** The arguments are quoted already: pass this on as `windowsVerbatimArguments`. */
  verbatim: boolean
}

export interface ShimTarget {
  bin: string
  env?: Record<string, string>
}

export interface ProcessRow {
  pid: number
  ppid: number
  cmd: string
}

export interface RunningProcess {
  pid: number
  ppid: number
  group: number
  /** the same for all that run in one terminal; '' without one */
  terminal: string
  /** the process group that has the terminal's keyboard */
  foreground: number
  /** halted, as by Ctrl+Z; it may go on at any time */
  stopped: boolean
  /** the program's file name; Linux cuts it after 15 letters */
  name: string
}

export interface ComputingProcess extends RunningProcess {
  /** how long it has kept processors busy since it began */
  computedMs: number
}

/** Where the user's shells may know other commands than elsewhere. */
export interface ShellPlace {
  /** The one that he has chosen in place of the system's. */
  shell?: string
  cwd?: string
}

export type UsbmuxEndpoint = { path: string } | { host: string; port: number }

export interface LocateOptions {
  timeoutMs?: number
  env?: Environment
}

/** The system's own address record of a network adapter, as far as the layer looks at it. */
export interface InterfaceAddress {
  family: string | number
}

/**
 * Everything that differs between Windows, macOS and Linux. No operation throws or rejects for a failed program,
 * a missing file or a bad process id: the answer is then empty.
 */
export interface Platform {
  readonly id: 'win32' | 'darwin' | 'linux'
  readonly isWindows: boolean
  readonly isMac: boolean
  /** Completes PATH (and LANG) of this process; called again, with what was installed meanwhile. */
  prepareEnvironment(): Promise<void>
  /** Puts the Node.js first in PATH that the user has made his default in nvm since. Absent on Windows. */
  followNvm?(): Promise<void>
  /** Which of these commands the user's shell can start, by whatever it knows them; nothing when it doesn't answer. */
  shellCommands(names: readonly string[], place?: ShellPlace): Promise<string[] | undefined>
  /** The PATH for a project's version of Node.js, as the user's shell chooses it there; nothing where that of this process will do. */
  shellPath(project: string): Promise<string | undefined>
  /** Known once the environment is prepared: the user's shell takes a command line as shells usually do. */
  shellsAnswer(): boolean
  /** Known once the environment is prepared: what the user's shells hand on to programs; nothing where they haven't told all. */
  shellEnvironment(): Environment | undefined
  /** The user's shells find this program by its name, as far as that is known. */
  shellsFind(name: string): boolean
  /** Known once the environment is prepared: there the user's shells find the project's programs too, perhaps first. */
  shellsSearchWorkingFolder(): boolean
  defaultShell(configured?: string, env?: Environment): ShellLaunch
  exeName(base: string): string
  /** Folders where agent programs get installed. */
  extraBinDirs(home: string): string[]
  locate(name: string, options?: LocateOptions): Promise<string | null>
  /** Ask at the moment of each start, on this object: the network guard replaces this member. */
  spawnPlan(bin: string, args: readonly string[], comSpec?: string): LaunchPlan
  readonly directAgentLaunch: boolean
  /** The executable behind an installer's launcher script; start it with the caller's own arguments. */
  resolveShim(bin: string): ShimTarget | null
  /** Like `locate`, but runs no program. */
  findExecutable(name: string, env: Environment): string | null
  /** A shell of the user gets to write down its history, where it does that only at its end. */
  killProcessTree(pid: number, isShell?: boolean): Promise<void>
  /** `shells`: which of them are such shells. */
  killProcessTrees(pids: readonly number[], shells?: readonly number[]): Promise<void>
  /** Kills every process whose environment carries `NAME=value`; answers how many. Absent on Windows. */
  killMarked?(marker: string): Promise<number>
  /** The processes that it would kill for any of these. Absent on Windows. */
  markedPrograms?(markers: readonly string[]): Promise<RunningProcess[]>
  /** Absent on Windows. */
  runningProcesses?(): Promise<RunningProcess[]>
  /** Whether the process was started with all of these `NAME=value`. Absent on Windows. */
  hasEnvironment?(pid: number, entries: readonly string[]): Promise<boolean>
  /** With what value of the variable the process was started; '' for none. Absent on Windows. */
  variableOf?(pid: number, name: string): Promise<string>
  /** Whether the user sees the program on his desktop, as he does an editor or a terminal. Absent on Windows. */
  hasWindows?(pid: number): Promise<boolean>
  /**
   * What goes on in the background with all of these `NAME=value`, and ends with the pane that they mark: in a session of its
   * own, without its parent, as after `nohup`, or behind the prompt of the pane's shell. Only Linux tells.
   */
  backgroundJobs?(marks: readonly string[]): Promise<RunningProcess[]>
  /**
   * The programs that are at work in this folder or below it, whoever has started them: they would fail without it. Absent on
   * Windows, which lets nobody remove such a folder.
   */
  programsIn?(folder: string): Promise<RunningProcess[]>
  /**
   * Those of them that have computed for most of their time: they read their own code as they go, as a training does, while a
   * server or an agent waits to be asked. `withNew`: those too that have just begun, which every program does by computing.
   * Absent on Windows.
   */
  computingIn?(folder: string, withNew?: boolean): Promise<ComputingProcess[]>
  /** Those of these processes that wait for others to connect to them, as servers do. Absent on Windows. */
  listening?(pids: readonly number[]): Promise<number[]>
  processCommandLine(pid: number): Promise<string>
  /** Where the process works now; '' for one of another user. Absent on Windows. */
  workingFolder?(pid: number): Promise<string>
  processTable(): Promise<ProcessRow[] | null>
  /** Patterns that are tested against one line of screen text each. */
  shellPromptPatterns(): RegExp[]
  looksLikeVpnInterface(name: string, addresses?: readonly InterfaceAddress[]): boolean
  /** Claude Code's sign-in record as text, where the system keeps it outside the config folder. */
  readClaudeCredentials(configDir?: string): Promise<string | null>
  /** Removes that record of a config folder which is deleted. The default folder's stays. */
  forgetClaudeCredentials?(configDir: string): Promise<void>
  fileManagerName(): string
  /** Where the user has one of his own folders, such as "Desktop", by its name in the registry. Only on Windows. */
  userFolder?(name: string): Promise<string>
  /** In lower case, without dots. */
  executableExtensions(): ReadonlySet<string>
  canSelfUpdate(execPath: string, productName: string): boolean
  restrictToOwner(path: string): Promise<void>
  usbmuxAddress(): UsbmuxEndpoint
  startUsbmux(): Promise<void>
  iphoneDriverHint(): string
}
