import { isOwnService, type KeyStore } from '#main/base/platform'
import type { NetPlan } from '#main/programs/chats'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import { messageOf } from '#shared/base'
import type { ChatEngineId } from '#shared/programs/chats'
import type { Session } from './sessions.ts'

export interface ProgramStartDeps {
  network: Pick<Network, 'planSpawn'>
  harness: { openCodeConnection: Pick<Harness['openCodeConnection'], 'openCodeConnectionEnvReady'> }
  /** The keys of the library's servers. */
  keys: Pick<KeyStore, 'storedSecretEnv'>
  /** Resolves when they can be read, or never will be. */
  keysOpened(): Promise<unknown>
  /** Adds what extensions give. */
  prepare(plan: NetPlan, session: Session): Promise<NetPlan>
}

export interface StartingProgram {
  /** The session's name among those that use extensions. */
  key: string
  cwd: string
  /** The folder for which the user has made his choices, also where the program works in a copy of it. */
  root: string
  engine: ChatEngineId
}

export interface ProgramStart extends NetPlan {
  /** A service of this process has a part in it. */
  needsApplication: boolean
}

/** The guard plans for panes; a program without one passes as a pane of this size. */
const PSEUDO_PANE = { cols: 120, rows: 30 }

/**
 * All that decides how the agent program of a chat or a task goes out, who pays for it and what it reaches, as the user has
 * chosen it by now. Whoever starts such a program asks here each time.
 */
export const createProgramStart =
  ({ network, harness, keys, keysOpened, prepare }: ProgramStartDeps) =>
  async ({ key, cwd, root, engine }: StartingProgram): Promise<ProgramStart> => {
    const pane = { paneId: key, cwd, ...PSEUDO_PANE }
    if (engine === 'opencode') {
      const { openCodeConnectionEnvReady } = harness.openCodeConnection
      const connection = await openCodeConnectionEnvReady().catch((error: unknown) => ({ block: messageOf(error) }))
      // A task in the background would else wait for another plan, and never hear why it can't go on.
      if ('block' in connection) return { env: {}, block: connection.block, needsApplication: false }
      const { block, failure, note, env } = await network.planSpawn({ ...pane, agent: 'custom' })
      return {
        env: { ...env, ...connection.env },
        model: connection.model,
        block,
        failure,
        note,
        needsApplication: false,
      }
    }
    const plan = await network.planSpawn({ ...pane, agent: engine })
    await keysOpened()
    const guarded: NetPlan = { ...plan, env: { ...keys.storedSecretEnv(), ...plan.env } }
    if (plan.block) return { ...guarded, needsApplication: false }
    const extended = await prepare(guarded, { key, root, engine })
    const modelService = plan.env.ANTHROPIC_BASE_URL || plan.settingsEnv?.ANTHROPIC_BASE_URL
    return {
      ...extended,
      needsApplication: extended !== guarded || (engine === 'claude' && isOwnService(modelService)),
    }
  }
