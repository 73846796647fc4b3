import { globalDir, installStep, locate, missingPrograms, programVersion } from '#main/base/platform'
import { messageOf, sharedRun } from '#shared/base'
import { platform } from '#shared/platform'
import { type ChatTransport, codexTransport, type DetectedEngine } from '#shared/programs/engines'
import { HARNESS_CAPS, type HarnessId, KNOWN_PROGRAMS, programCommand } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { findLaptopEngine } from './laptop.ts'

type Settings = Partial<AppSettings>

/** The programs that a chat starts by itself; OpenCode's chats have a server of their own. */
const TRANSPORTS: Readonly<Partial<Record<HarnessId, (version: string | undefined) => ChatTransport>>> = {
  claude: () => 'claude-stream',
  codex: codexTransport,
}

/** Results are cached for a minute: each detection starts every installed program. */
const DETECT_TTL_MS = 60_000

export interface EngineDetectionDeps {
  settings(): Settings
  now?(): number
  locate?(program: string): Promise<string | null>
  /** The version of the program at this path; undefined when it prints none. */
  version?(path: string): Promise<string | undefined>
  laptop?(): Promise<string | undefined>
  missing?: typeof missingPrograms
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
  missing = missingPrograms,
}: EngineDetectionDeps): EngineDetection {
  let last: { engines: DetectedEngine[]; at: number } | undefined

  async function look(id: HarnessId, lost: readonly HarnessId[]): Promise<DetectedEngine> {
    const { label, mark, ownKind } = HARNESS_CAPS[id]
    const command = ownKind ? undefined : programCommand(id, settings())
    const engine = { id, label, mark, bin: id, checkedAt: now(), command, chatCapable: null }
    try {
      if (lost.includes(id)) return { ...engine, found: false, install: await installStep(id) }
      const path = await find(id)
      // The user's shells can start it all the same.
      if (!path) return { ...engine, found: true }
      const version = await versionOf(path)
      const chatCapable = TRANSPORTS[id]?.(version) ?? null
      return { ...engine, found: true, path, chatCapable, ...(version ? { version } : { hint: UNKNOWN_VERSION }) }
    } catch (error) {
      return { ...engine, found: false, hint: messageOf(error) }
    }
  }

  async function lookForAll(): Promise<DetectedEngine[]> {
    // Something may have been installed since the last look.
    if (last) await platform.prepareEnvironment()
    const lost = await missing(KNOWN_PROGRAMS, settings())
    const [engines, launcher] = await Promise.all([Promise.all(KNOWN_PROGRAMS.map((id) => look(id, lost))), laptop()])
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
