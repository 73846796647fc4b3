import { EXTENSION_LIMITS, EXTENSION_REQUESTS } from './messages.ts'
import { type BridgeNames, exposeExtensionApi, relayExtensionCalls } from './page.in-page.ts'

/** The world of the half that can send. */
export const EXTENSION_WORLD = 'yelto-extension'

const NAMES: BridgeNames = { toMain: 'yelto-to-main', toPage: 'yelto-to-page' }

const call = (part: unknown, ...args: string[]) => `(${part})(${args})`

/** For every page of an extension. `post` is the name of the function with which a script of that world sends a text. */
export const extensionScripts = (post: string): { source: string; world?: string }[] => [
  {
    world: EXTENSION_WORLD,
    source: `var tell = ${call(relayExtensionCalls, JSON.stringify(NAMES), JSON.stringify(EXTENSION_LIMITS), post)}`,
  },
  { source: call(exposeExtensionApi, JSON.stringify(NAMES), JSON.stringify(EXTENSION_REQUESTS)) },
]

/** A script for that world which hands a message to the page, a `ToExtension` as JSON. */
export const tellExtension = (json: string): string => `tell(${json})`
