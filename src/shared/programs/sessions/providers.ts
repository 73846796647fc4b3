import {
  HARNESS_CAPS,
  HARNESS_IDS,
  type HarnessId,
  type HarnessSubject,
  harnessOf,
  harnessWithin,
  type ProgramWith,
  programCan,
  programCommand,
} from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'

/** An agent program whose sessions we read and write; "generic" for all others. */
export type ProviderId = ProgramWith<'bridge', 'native'> | 'generic'

const isProvider = (id: HarnessId): id is ProviderId => id === 'generic' || HARNESS_CAPS[id].bridge === 'native'

export const PROVIDER_IDS: readonly ProviderId[] = HARNESS_IDS.filter(isProvider)

/** What starts each program; "generic" is whatever a pane runs. */
export const providerCommands = (settings: Partial<AppSettings>): Partial<Record<ProviderId, string>> =>
  Object.fromEntries(PROVIDER_IDS.filter((id) => id !== 'generic').map((id) => [id, programCommand(id, settings)]))

/** The program that stores the pane's conversation; nothing for a pane that holds none, such as a shell. */
export function providerOfPane(pane: HarnessSubject): ProviderId | undefined {
  if (pane.agent !== 'custom' && !programCan(pane.agent, 'ownKind')) return undefined
  const harness = harnessOf(pane) ?? 'generic'
  const named = harness === 'generic' ? (harnessWithin(pane.customCommand ?? '') ?? harness) : harness
  return isProvider(named) ? named : 'generic'
}

/** The kind of pane that runs the program. */
export const agentForProvider = (provider: ProviderId): ProgramWith<'ownKind'> | 'custom' =>
  programCan(provider, 'ownKind') ? provider : 'custom'

/** What a program's sessions can be used for; pages decide by it, never by the program's name. */
export interface AdapterCaps {
  provider: ProviderId
  /** the program resumes what is written for it, or gets a file and a first prompt that points to it */
  level: 'native' | 'digest'
  canDiscover: boolean
  canRead: boolean
  canWrite: boolean
  /** an existing session can be continued by a write */
  canAppend: boolean
  /** we choose the id of a session that we write */
  canAssignId: boolean
  keepsToolCalls: boolean
  keepsReasoning: boolean
  /** what is written is bound to the folder that it was written from */
  cwdSensitive: boolean
  maxPromptChars?: number
  /** the program version whose format was checked */
  verifiedAgainst: string
}

export interface AdapterProbe {
  available: boolean
  version?: string
  /** why not, or what is special */
  note?: string
}

export interface ProviderProbe extends AdapterProbe {
  provider: ProviderId
  caps: AdapterCaps
}

/** What a pane must change to open a session. */
export interface LaunchPatch {
  agent: ProgramWith<'ownKind'> | 'custom'
  engineId?: string
  agentSessionId?: string
  /** False: the session id is new and its session doesn't exist yet. */
  resume?: boolean
  customCommand?: string
  /** typed into the program once it is ready */
  seedPrompt?: string
  /** written before the seed is typed */
  seedFile?: { path: string; content: string }
  /** the seed waits until the program's own input line shows */
  seedReadyRequired?: boolean
}

/** How a pane continues a conversation in another program. */
export interface SwitchPatch extends Pick<LaunchPatch, 'customCommand' | 'engineId' | 'agentSessionId' | 'resume'> {
  /** The account of the conversation there. Left out, one of the same program stays, and another has the workspace's. */
  accountId?: string
}

/** Where the last read or write of a session ended; each program fills what its store has. */
export interface ReadCursor {
  bytes?: number
  lines?: number
  mtime?: number
  headHash?: string
  lastNativeId?: string
}
