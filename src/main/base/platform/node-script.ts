import { existsSync } from 'node:fs'
import { platform, shellWord } from '#shared/platform'
import { globalPath } from './data-roots.ts'
import { installScript } from './installed-script.ts'

const launcher = () => globalPath('yelto-node.sh')

/**
 * The user may have no Node.js of his own, or only in some of his shells; an upgrade may take away the one that we run on.
 * What leads an agent to its model, such as proxychains, would lead our scripts away from this computer, and what a project
 * has Node.js load isn't found from each folder. `codex-notify.mjs` gives both back to the user's own program.
 */
const launcherText =
  () => `# YeltoCode writes this file and overwrites changes. It starts YeltoCode's scripts for agent programs.
export YELTO_LD_PRELOAD="$LD_PRELOAD" YELTO_NODE_OPTIONS="$NODE_OPTIONS"
unset LD_PRELOAD NODE_OPTIONS
exec "$(command -v ${shellWord(process.execPath)} || echo node)" "$@"
`

/** Puts a script in place that other programs start by `nodeCommand`. */
export function installNodeScript(path: string, text: string): void {
  if (!platform.isWindows) installScript(launcher(), launcherText())
  installScript(path, text)
}

/** The words that start such a script. They hold for programs that are running already when the application is updated. */
export function nodeCommand(script: string): [command: string, ...args: string[]] {
  if (!platform.isWindows) return ['/bin/sh', launcher(), script]
  return [platform.findExecutable('node', process.env) ? 'node' : process.execPath, script]
}

/** For our own programs: another Node.js than the one that we run on may be unable to load their compiled packages. */
export function ownNode(): string {
  if (existsSync(process.execPath)) return process.execPath
  throw new Error('Node.js, на котором работает YeltoCode, обновлён или удалён. Перезапустите YeltoCode.')
}

/** Words as one line for a shell, in which only those are quoted that need it. */
export const commandLine = (words: readonly string[]): string =>
  words.map((word) => (/^[\w/]+$/.test(word) ? word : platform.isWindows ? `"${word}"` : shellWord(word))).join(' ')
