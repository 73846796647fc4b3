import type {
  Clipboard,
  Dialogs,
  Displays,
  GlobalKeys,
  Notifications,
  Power,
  ScreenAccess,
  WindowHost,
} from './types.ts'
import type { WebHost } from './web-types.ts'

/** What the application may ask of the desktop it runs on. */
export interface Desktop {
  /** False when no display was found: windows and pages live unseen. */
  readonly visible: boolean
  readonly windows: WindowHost
  /** Loaded when it is first asked for. */
  web(): Promise<WebHost>
  readonly displays: Displays
  readonly dialogs: Dialogs
  readonly clipboard: Clipboard
  readonly notifications: Notifications
  readonly power: Power
  /** Undefined where no program may look at the whole screen (Wayland, or no display at all). */
  readonly screen: ScreenAccess | undefined
  readonly globalKeys: GlobalKeys
  /** The name of the WebGL renderer; undefined when pages have no WebGL. */
  graphicsRenderer(): Promise<string | undefined>
  /** Ends every window and the program that draws them. */
  close(): Promise<void>
}
