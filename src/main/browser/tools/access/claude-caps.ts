import { stat } from 'node:fs/promises'
import { globalPath, outputOf } from '#main/base/platform'
import { untilYes } from '#main/base/timing'
import { platform, readJsonSync, writeJsonAtomic } from '#shared/platform'

/** One answer for each installed program, which an update replaces. */
type Caps = Record<string, { size: number; mtimeMs: number; mcpConfig: boolean }>

/** On a busy machine the program takes long to start. Without its answer a file would come into the user's project. */
const HELP_MS = 30_000

const TAG = '[mcp-browser]'
const capsFile = () => globalPath('claude-caps.json')
/** by program: its question */
const questions = new Map<string, () => Promise<boolean>>()

/** The setting may hold options after the program. */
const PROGRAM = /^\s*(?:"([^"]+)"|'([^']+)'|(\S+))/

function programIn(command: string): string | null {
  const [, double, single, plain = ''] = PROGRAM.exec(command) ?? []
  return platform.findExecutable(double ?? single ?? plain, process.env)
}

async function probe(path: string): Promise<boolean> {
  const { size, mtimeMs } = await stat(path)
  const caps = readJsonSync<Caps>(capsFile()) ?? {}
  const known = caps[path]
  if (known?.size === size && known.mtimeMs === mtimeMs) return known.mcpConfig
  const { out, err } = await outputOf(path, ['--help'], { timeoutMs: HELP_MS })
  const mcpConfig = `${out}${err}`.includes('--mcp-config')
  const next = { ...caps, [path]: { size, mtimeMs, mcpConfig } }
  // A program that said nothing at all is asked again, and so is one whose answer can't be kept.
  if (out) await writeJsonAtomic(capsFile(), next, { backup: false }).catch((error) => console.error(TAG, error))
  return mcpConfig
}

/** Whether this Claude Code takes an MCP configuration file on its command line: an unknown option would end it. */
export async function supportsMcpConfigFlag(command: string): Promise<boolean> {
  // The user may be about to install it.
  const path = programIn(command)
  if (!path) return false
  const isSupported =
    questions.get(path) ??
    untilYes(() =>
      probe(path).catch((error) => {
        console.error(TAG, 'возможности Claude Code неизвестны:', error)
        return false
      }),
    )
  questions.set(path, isSupported)
  return isSupported()
}
