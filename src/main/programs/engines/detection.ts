import { globalDir, locate, programVersion } from '#main/base/platform'
import { messageOf, sharedRun } from '#shared/base'
import { platform } from '#shared/platform'
import { type ChatTransport, codexTransport, type DetectedEngine } from '#shared/programs/engines'
import type { AppSettings } from '#shared/programs/settings'
import { findLaptopEngine } from './laptop.ts'

type Settings = Pick<AppSettings, 'opencodeCmd'>

interface Engine {
  /** Also the program's name. */
  id: string
  label: string
  mark: string
  /** What a pane runs; absent for programs with a kind of pane of their own. */
  command?(settings: Settings): string
  transport?(version: string | undefined): ChatTransport
}

const plain = (id: string, label: string, mark: string): Engine => ({ id, label, mark, command: () => id })

const ENGINES: readonly Engine[] = [
  { id: 'claude', label: 'Claude Code', mark: 'C', transport: () => 'claude-stream' },
  { id: 'codex', label: 'Codex', mark: 'X', transport: codexTransport },
  plain('cursor-agent', 'Cursor Agent', 'Cu'),
  plain('gemini', 'Gemini CLI', 'G'),
  plain('copilot', 'GitHub Copilot', 'Co'),
  plain('grok', 'Grok CLI', 'Gk'),
  { id: 'opencode', label: 'OpenCode', mark: 'O', command: ({ opencodeCmd }) => opencodeCmd || 'opencode' },
  plain('aider', 'Aider', 'Ai'),
  plain('amp', 'Amp', 'A'),
  plain('kimi', 'Kimi CLI', 'K'),
  plain('droid', 'Factory Droid', 'D'),
]

/** Results are cached for a minute: each detection starts every installed program. */
const DETECT_TTL_MS = 60_000

export interface EngineDetectionDeps {
  settings(): Settings
  now?(): number
  locate?(program: string): Promise<string | null>
  /** The version of the program at this path; undefined when it prints none. */
  version?(path: string): Promise<string | undefined>
  laptop?(): Promise<string | undefined>
}

export interface EngineDetection {
  /** Which agent programs this computer has. `force` looks again at once. */
  detect(force?: boolean): Promise<DetectedEngine[]>
}

export function createEngineDetection({
  settings,
  now = Date.now,
  locate: find = locate,
  version: versionOf = programVersion,
  laptop = () => findLaptopEngine(globalDir()),
}: EngineDetectionDeps): EngineDetection {
  let last: { engines: DetectedEngine[]; at: number } | undefined

  async function look({ id, label, mark, command, transport }: Engine): Promise<DetectedEngine> {
    const engine = { id, label, mark, bin: id, checkedAt: now(), command: command?.(settings()), chatCapable: null }
    try {
      const path = await find(id)
      if (!path) return { ...engine, found: false, hint: platform.installHint(id) || `Установи ${label}` }
      const version = await versionOf(path)
      const chatCapable = transport?.(version) ?? null
      return { ...engine, found: true, path, chatCapable, ...(version ? { version } : { hint: UNKNOWN_VERSION }) }
    } catch (error) {
      return { ...engine, found: false, hint: messageOf(error) }
    }
  }

  async function lookForAll(): Promise<DetectedEngine[]> {
    const [engines, launcher] = await Promise.all([Promise.all(ENGINES.map(look)), laptop()])
    if (launcher) engines.push(laptopEngine(launcher, now()))
    last = { engines, at: now() }
    return engines
  }

  const lookOnce = sharedRun(lookForAll)

  return {
    async detect(force = false) {
      if (!force && last && now() - last.at < DETECT_TTL_MS) return last.engines
      return lookOnce()
    },
  }
}

const UNKNOWN_VERSION = 'Найден, но версию определить не удалось'

const laptopEngine = (path: string, checkedAt: number): DetectedEngine => ({
  id: 'claude-laptop',
  label: 'Claude Pro · ноутбук',
  mark: 'C₂',
  bin: 'claude-laptop',
  checkedAt,
  found: true,
  path,
  chatCapable: null,
  command: `powershell.exe -NoLogo -NoProfile -ExecutionPolicy Bypass -File "${path}"`,
})
