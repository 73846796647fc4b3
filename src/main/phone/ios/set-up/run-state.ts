import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '#shared/base'
import { PRIVATE_FOLDER, readWithBackup, writeJsonAtomic } from '#shared/platform'

/** What runs for a phone in the background, for later runs of the application. */
interface RunState {
  /** The tunnel agent, when this profile started it. */
  tunnelPid?: number
  /** The program that keeps WebDriverAgent running. */
  wdaPid?: number
  /** Who may reach WebDriverAgent: only this computer, or the phone's whole network. */
  bind?: 'loopback' | 'all'
  startedAt?: number
}

export type RunStateFile = ReturnType<typeof createRunState>

export function createRunState(dataDir: string, udid: string) {
  const path = join(dataDir, `ios-${udid}.json`)

  async function load(): Promise<RunState> {
    const { value } = await readWithBackup(path, (found) => (isRecord(found) ? found : null))
    return value ?? {}
  }
  return {
    load,
    async change(changes: RunState) {
      await mkdir(dataDir, { recursive: true, mode: PRIVATE_FOLDER })
      await writeJsonAtomic(path, { ...(await load()), ...changes }, { pretty: true, backup: false })
    },
  }
}
