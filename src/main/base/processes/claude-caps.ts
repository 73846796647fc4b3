import { realpath, stat } from 'node:fs/promises'
import { globalPath, outputOf } from '#main/base/platform'
import { untilYes } from '#main/base/timing'
import { platform, readJsonSync, writeJsonAtomic } from '#shared/platform'
import { compareVersions } from '#shared/programs/engines'
import { binName, commandWords } from '#shared/programs/harness'

interface Answers {
  options?: string[]
  version?: string
}
/** What each installed program has answered, until an update replaces it. */
type Caps = Record<string, Answers & { size: number; mtimeMs: number }>

/** On a busy machine the program takes long to start. Without its answer a file would come into the user's project. */
const HELP_MS = 30_000
/** All changes of Claude Code's settings wait for this one. */
const VERSION_MS = 10_000

const TAG = '[claude-caps]'
const capsFile = () => globalPath('claude-caps.json')
/** by option and program */
const questions = new Map<string, () => Promise<boolean>>()

/**
 * The setting may hold options after the program, and before it what leads it to its network: variables, or another program
 * such as proxychains.
 */
export function claudeIn(command: string): string | null {
  const words = commandWords(command)
  const named = words.filter((word) => binName(word) === 'claude')
  // Not all that end so are programs: "CLAUDE_CONFIG_DIR=~/.config/claude" does as well.
  for (const word of [...named, ...words.slice(0, 1)]) {
    const program = platform.findExecutable(word, process.env)
    if (program) return program
  }
  return null
}

/**
 * A program that said nothing at all is asked again, and so is one whose answer can't be kept. `mayBeOld`: the kept answer
 * has to be confirmed.
 */
async function answerOf<Name extends keyof Answers>(
  path: string,
  name: Name,
  ask: () => Promise<Answers[Name]>,
  mayBeOld: (kept: NonNullable<Answers[Name]>) => boolean = () => false,
): Promise<Answers[Name]> {
  const { size, mtimeMs } = await stat(path)
  const read = () => {
    const caps = readJsonSync<Caps>(capsFile()) ?? {}
    const known = caps[path]
    return { caps, known: known?.size === size && known.mtimeMs === mtimeMs ? known : undefined }
  }
  const kept = read().known?.[name]
  if (kept !== undefined && !mayBeOld(kept)) return kept
  const answer = await ask()
  if (answer === undefined) return kept
  const { caps, known } = read() // it may have answered something else meanwhile
  const next = { ...caps, [path]: { ...known, size, mtimeMs, [name]: answer } }
  await writeJsonAtomic(capsFile(), next, { backup: false }).catch((error) => console.error(TAG, error))
  return answer
}

const optionsOf = (path: string) =>
  answerOf(path, 'options', async () => {
    const { out, err } = await outputOf(path, ['--help'], { timeoutMs: HELP_MS })
    return out ? [...new Set(`${out}${err}`.match(/--[a-z][a-z-]*/g))] : undefined
  })

/** Options that we give to each Claude Code, and the versions that brought them. Its help doesn't name the first one. */
const SINCE = { '--append-system-prompt-file': '2.0.33', '--effort': '2.1.38' }
export type LateOption = keyof typeof SINCE

const missingIn = (version: string) =>
  (Object.keys(SINCE) as LateOption[]).filter((option) => version && compareVersions(version, SINCE[option]) < 0)

/** Where installers put Claude Code itself: each update changes the file, or brings another one. */
const ITSELF = /[\\/](?:(?:@anthropic-ai|Caskroom)[\\/]claude-code|claude[\\/]versions)[\\/]/

/** Empty for another program that starts Claude Code, such as npx: it has versions of its own. */
async function versionAt(path: string): Promise<string | undefined> {
  const ask = async () => {
    const { out, code } = await outputOf(path, ['--version'], { timeoutMs: VERSION_MS })
    const [, version] = /^(\d[\d.]*)\S* \(Claude Code\)/m.exec(out) ?? []
    return version ?? (out && code === 0 ? '' : undefined)
  }
  // Volta, asdf and the like put a program in its place that stays the same when Claude Code is updated.
  const isItself = ITSELF.test(await realpath(path).catch(() => path))
  const mayBeOld = (version: string) => !isItself && missingIn(version).length > 0
  return answerOf(path, 'version', ask, mayBeOld).catch(() => undefined) // it is just being replaced
}

/** Nothing where the program is not found, or is another one that starts Claude Code. */
export async function claudeVersion(command: string): Promise<string | undefined> {
  const path = claudeIn(command)
  return (path && (await versionAt(path))) || undefined
}

/**
 * At these an early Claude Code would end at once, long before it could update itself. None where the version is unknown: most
 * have them all.
 */
export async function optionsUnknownTo(path: string): Promise<LateOption[]> {
  return missingIn((await versionAt(path)) ?? '')
}

/** An unknown option would end the program. */
async function takes(option: string, path: string): Promise<boolean> {
  const key = `${option} ${path}`
  const isTaken =
    questions.get(key) ??
    untilYes(() =>
      optionsOf(path).then(
        (options) => !!options?.includes(option),
        (error) => {
          console.error(TAG, 'возможности Claude Code неизвестны:', error)
          return false
        },
      ),
    )
  questions.set(key, isTaken)
  return isTaken()
}

/** Whether this Claude Code takes an MCP configuration file on its command line. */
export async function supportsMcpConfigFlag(command: string): Promise<boolean> {
  // The user may be about to install it.
  const path = claudeIn(command)
  return path !== null && takes('--mcp-config', path)
}

/**
 * Options for a conversation that goes on: Claude Code keeps the instructions of its first start in it, and would pass over
 * those of today.
 */
export const withPresentInstructions = async (path: string): Promise<string[]> =>
  (await takes('--system-prompt-snapshot', path)) ? ['--system-prompt-snapshot', 'off'] : []

const OFFER_ALL_RIGHTS = '--allow-dangerously-skip-permissions'

/** Options with which Claude Code may be given full rights later, and doesn't begin with them. */
export const withAllRightsOffered = async (path: string): Promise<string[]> =>
  (await takes(OFFER_ALL_RIGHTS, path)) ? [OFFER_ALL_RIGHTS] : []
