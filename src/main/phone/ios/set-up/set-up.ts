import type { GoIos } from '../go-ios.ts'
import type { Reach } from '../reach.ts'
import type { IosPhoneDeps } from '../types.ts'
import type { RunStateFile } from './run-state.ts'

/** What differs between this computer and a test. */
export interface Surroundings {
  pause(ms: number, signal: AbortSignal): Promise<void>
  /** Where the tunnel agent of go-ios tells about its tunnels. */
  tunnelPort: number
}

/** What the steps of a phone's set-up share. */
export interface SetUp extends IosPhoneDeps, Surroundings {
  udid: string
  goIos: GoIos
  reach: Reach
  state: RunStateFile
  /** Tells the user what comes next. Fails once the connect is cancelled. */
  stage(text: string): void
  signal: AbortSignal
  /** The system's version, when the phone trusts this computer. */
  deviceInfo(): Promise<string | undefined>
  wdaAlive(timeoutMs: number): Promise<boolean>
}
