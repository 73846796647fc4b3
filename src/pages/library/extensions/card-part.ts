import type { ExtensionAction, InstalledExtension } from '#shared/library/items'

/** What each part of an extension's card gets. */
export interface CardPartProps {
  extension: InstalledExtension
  busy: boolean
  /** Runs an action on this extension. Resolves when it is over, however it ended. */
  act(action: ExtensionAction, input?: Record<string, unknown>): Promise<void>
}
