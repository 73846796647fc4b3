import type { DesktopWindow } from '#desktop'
import { createExtensionRuntime, type RuntimeDeps } from './runtime.ts'
import type { ExtensionRuntimes } from './types.ts'

export {
  type ExtensionCaller,
  type ExtensionRpc,
  type ExtensionRuntime,
  type ExtensionRuntimes,
  JsonAnswer,
  type RuntimeOptions,
} from './types.ts'

/** Makes a runtime for each start of an extension. */
export function createExtensionRuntimes(deps: Omit<RuntimeDeps, 'windows'>): ExtensionRuntimes {
  const windows = new Set<DesktopWindow>()
  return {
    create: (options) => createExtensionRuntime({ ...deps, windows }, options),
    focused: () => [...windows].find((window) => window.isFocused()),
  }
}
