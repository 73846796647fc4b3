import { environmentOf } from './process-marks.ts'
import { descendants } from './process-tree.ts'
import { commandLineOf } from './processes.ts'
import type { PlatformDeps, RunningProcess } from './types.ts'

/** What reads the desktop's keyboard; Java has a way of its own. */
const KEYBOARD_LIBRARY = /\/lib(?:xkbcommon|awt_xawt)\b/
const UNSEEN = /\s--?headless\b/
/** Sessions, unlocked keys and copied text: all terminals of the user share them, whichever was the first to need one. */
const SHARED = /^(?:tmux|screen|zellij|abduco|dtach|gpg-agent|ssh-agent|xclip|xsel|wl-copy)(?::|$)/i

/**
 * The virtual machine in which the containers of all terminals run, and what connects them to the network. Such programs stay
 * behind the command that has started them; without one of them, the containers are cut off or end as in a power cut.
 */
const CONTAINER_MACHINE = new Set([
  ...['colima', 'limactl', 'gvproxy', 'vfkit', 'krunkit', 'hyperkit', 'VBoxSVC', 'VBoxXPCOMIPCD', 'VBoxHeadless'],
  // Podman without a virtual machine.
  ...['podman pause', 'catatonit', 'rootlessport', 'slirp4netns', 'aardvark-dns', 'fuse-overlayfs'],
])

/**
 * By these all programs reach the user's phones, and all terminals their Codex, whichever of them has started it. QEMU also runs
 * what an agent tries out; the files tell whose machine it is.
 */
const SHARED_SERVER = new RegExp(
  [
    String.raw`^(?:\S*/)?(?:adb .*\bfork-server\b`,
    String.raw`codex app-server .*(?:--managed-daemon|\bpid-update-loop)\b`,
    String.raw`qemu-system-\S+ .*/\.(?:minikube|vagrant)\b)`,
  ].join('|'),
)

/**
 * Its next build may be that of another terminal or of the user's editor, and runs in programs below it. When whoever has begun
 * a build is gone, it ends that by itself.
 */
const BUILD_DAEMON = /\bjava .*\b(?:org\.gradle\.launcher\.daemon\S*\.GradleDaemon|KotlinCompileDaemon)\b/

/**
 * A program of an application's bundle on macOS. Every `python3` that came as a framework runs in one too, and whoever drives
 * a browser names it among its arguments.
 */
const IN_BUNDLE = /^\/(?:(?! [-./]).)*?\.app\/Contents\/MacOS\/(?!Python\b)[^/ ]+(?: |$)/
/** Android's phone on the desktop of macOS, which is in no bundle. One without a window has another program. */
const PHONE = /^\/.*\/emulator\/qemu\/[^/ ]+\/qemu-system-\w+ /

/** What a program shows of itself. */
export interface ProgramSigns {
  commandOf(pid: number): string
  hasWindows(pid: number): boolean
  isCommandOfOpenCode(pid: number): boolean
}

/** OpenCode 2 gives it to what its agents run, and to nothing else. */
const COMMAND_OF_OPENCODE = 'OPENCODE_SESSION_ID='

export function signsOnLinux(deps: PlatformDeps): ProgramSigns {
  const commandOf = (pid: number) => commandLineOf(deps, pid)
  return {
    commandOf,
    hasWindows: (pid) =>
      KEYBOARD_LIBRARY.test(deps.readTextSync(`/proc/${pid}/maps`) ?? '') && !UNSEEN.test(commandOf(pid)),
    isCommandOfOpenCode: (pid) => environmentOf(deps, pid).some((entry) => entry.startsWith(COMMAND_OF_OPENCODE)),
  }
}

/**
 * `rows`: from `environmentRows`. The environment may name an editor, in one of whose terminals the application began. What
 * follows an option, as in `-drive file=…`, is no variable yet.
 */
export function signsOnMac(rows: ReadonlyMap<number, string>): ProgramSigns {
  const commandOf = (pid: number) => (rows.get(pid) ?? '').replace(/ (?<! -\S+ )[a-z_]\w*=.*/i, '').trim()
  const isOnDesktop = (command: string) => (IN_BUNDLE.test(command) || PHONE.test(command)) && !UNSEEN.test(command)
  return {
    commandOf,
    hasWindows: (pid) => isOnDesktop(commandOf(pid)),
    isCommandOfOpenCode: (pid) => rows.get(pid)?.includes(` ${COMMAND_OF_OPENCODE}`) ?? false,
  }
}

/** Whether it serves the user beyond the pane and the folder in which it was started. */
export const servesBeyond = ({ commandOf, hasWindows }: ProgramSigns, { pid, name }: RunningProcess): boolean =>
  SHARED.test(name) ||
  CONTAINER_MACHINE.has(name) ||
  [SHARED_SERVER, BUILD_DAEMON].some((kind) => kind.test(commandOf(pid))) ||
  hasWindows(pid)

/**
 * The programs among these that serve the user beyond the pane, and all that they run: what all terminals share, and what has
 * windows. The browser in which he signed in to an agent and the editor that he opened from a pane have the pane's marks, but
 * hold work of his that has nothing to do with it. So do the terminals in a new window of an editor that ran already: it
 * gives them the environment of whoever has opened the window.
 */
export function lastingPrograms(
  signs: ProgramSigns,
  pids: readonly number[],
  processes: readonly RunningProcess[],
): number[] {
  const all = new Map(processes.map((program) => [program.pid, program]))
  const asked = new Set(pids)
  const terminals = new Set(pids.map((pid) => all.get(pid)?.terminal))
  // Some desktops, such as LXQt, adopt what has lost its parent. That begins no terminal.
  const beginsInWindow = ({ pid, ppid, group, terminal }: RunningProcess) =>
    terminal &&
    pid === group &&
    terminals.has(terminal) &&
    all.get(ppid)?.terminal !== terminal &&
    signs.hasWindows(ppid)
  // The application may have been started in such an editor. Its panes are no work of the editor's.
  const others = processes.filter(({ pid }) => pid !== process.pid)
  return others
    .filter((program) => (asked.has(program.pid) && servesBeyond(signs, program)) || beginsInWindow(program))
    .flatMap(({ pid }) => [pid, ...descendants(pid, others)])
}
