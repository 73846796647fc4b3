import { createMacPlatform } from './posix.ts'
import type { Platform } from './types.ts'
import { createWinPlatform } from './windows.ts'

export function pickPlatform(system: NodeJS.Platform): Platform {
  if (system === 'win32') return createWinPlatform()
  return createMacPlatform({}, system === 'linux' ? 'linux' : 'darwin')
}

/** The one object of this process; the network guard replaces its `spawnPlan`, so keep no reference to that. */
export const platform: Platform = pickPlatform(process.platform)
