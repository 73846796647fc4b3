import { stat } from 'node:fs/promises'
import { globalPath, outputOf } from '#main/base/platform'
import { untilYes } from '#main/base/timing'
import { platform, readJsonSync, writeJsonAtomic } from '#shared/platform'

/** One answer for each installed program, which an update replaces. */
type Caps = Record<string, { size: number; mtimeMs: number; options?: string[] }>

/** On a busy machine the program takes long to start. Without its answer a file would come into the user's project. */
const HELP_MS = 30_000

const TAG = '[claude-caps]'
const capsFile = () => globalPath('claude-caps.json')
/** by option and program */
const questions = new Map<string, () => Promise<boolean>>()

/** The setting may hold options after the program. */
const PROGRAM = /^\s*(?:"([^"]+)"|'([^']+)'|(\S+))/

export function claudeIn(command: string): string | null {
  const [, double, single, plain = ''] = PROGRAM.exec(command) ?? []
  return platform.findExecutable(double ?? single ?? plain, process.env)
}

async function optionsOf(path: string): Promise<string[]> {
  const { size, mtimeMs } = await stat(path)
  const caps = readJsonSync<Caps>(capsFile()) ?? {}
  const known = caps[path]
  if (known?.options && known.size === size && known.mtimeMs === mtimeMs) return known.options
  const { out, err } = await outputOf(path, ['--help'], { timeoutMs: HELP_MS })
  const options = [...new Set(`${out}${err}`.match(/--[a-z][a-z-]*/g))]
  const next = { ...caps, [path]: { size, mtimeMs, options } }
  // A program that said nothing at all is asked again, and so is one whose answer can't be kept.
  if (out) await writeJsonAtomic(capsFile(), next, { backup: false }).catch((error) => console.error(TAG, error))
  return options
}

/** An unknown option would end the program. */
async function takes(option: string, path: string): Promise<boolean> {
  const key = `${option} ${path}`
  const isTaken =
    questions.get(key) ??
    untilYes(() =>
      optionsOf(path).then(
        (options) => options.includes(option),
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
