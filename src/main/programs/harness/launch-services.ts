import type { KeyStore } from '#main/base/platform'
import {
  claudeSessionExists,
  findCodexRollout,
  opencodeMajorSync,
  opencodeSessionExists,
  repairCodexSessionProvider,
} from '#main/programs/sessions'
import { type OpencodeChoice, opencodeChoiceOf } from './choices/opencode.ts'

type Env = Record<string, string>

/** What the builder of a pane's process looks up. Every answer comes at once: the spawn waits for it. */
export interface LaunchServices {
  /** the keys of library items, by variable name */
  storedSecretEnv(): Env
  claudeSessionExists(cwd: string, sessionId: string, home: string): boolean
  /** the file of a Codex session */
  findCodexRollout(sessionId: string, home: string): string | undefined
  /** Makes a Codex session that names no model provider fit for resuming; throws when it can't. */
  repairCodexSessionProvider(rollout: string, home: string): unknown
  /** the major version of OpenCode, when it is known already */
  opencodeMajorSync(command: string, env: Env): number | undefined
  /** OpenCode has the session */
  opencodeSessionExists(sessionId: string, env: Env): boolean
  opencodeChoiceOf(paneId: string): OpencodeChoice | undefined
}

export const launchServices = ({ storedSecretEnv }: Pick<KeyStore, 'storedSecretEnv'>): LaunchServices => ({
  storedSecretEnv,
  claudeSessionExists,
  findCodexRollout,
  repairCodexSessionProvider,
  opencodeMajorSync,
  opencodeSessionExists,
  opencodeChoiceOf,
})
