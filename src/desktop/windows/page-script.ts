import { randomUUID } from 'node:crypto'
import type { BridgeTransport } from '#bridge'
import { UNSAVED_FILES_EVENT } from '#shared/window/shell'
import { ORIGIN } from '../browser/origin.ts'
import { offerEditing } from './edit-menu.in-page.ts'
import { passKeysUp, takeFrameKeys } from './frame-keys.in-page.ts'
import { guardPage } from './guards.in-page.ts'
import { openMenu } from './menu.in-page.ts'
import { connectPage, type PageNames } from './transport.in-page.ts'

/** Names under which the browser lends the page its ways out; the script takes them before the page's own code runs. */
export const MESSAGE_BINDING = 'yeltoMessage'
export const SIGNAL_BINDING = 'yeltoSignal'
/** The receiving end: a constant, which no script of the page finds without knowing its name. */
export const RECEIVER = `receiver_${randomUUID().replaceAll('-', '')}`
/** No document in a frame knows it, so none can press keys of the application. */
const FRAME_KEY = `key_${randomUUID()}`
export const ASK_PATH = '/.ask'
export const KEY_PATH = '/.key'
/** Makes the page send its unsaved changes, as it does when it goes. */
export const SEND_UNSAVED = 'dispatchEvent(new PageTransitionEvent("pagehide"))'
/** The paths of the page's unsaved files. */
export const UNSAVED_FILES = `(() => {
  const detail = []
  dispatchEvent(new CustomEvent('${UNSAVED_FILES_EVENT}', { detail }))
  return detail
})()`

/** What stands around a text that is the comment of a function. */
export const COMMENT = { start: 'function(){/*', end: '*/}' }

/** Longer messages travel in pieces: the browser's work for a text grows faster than its length. */
const PIECE_CHARACTERS = 32_000
/** Marks in front of pieces; no encoded message begins with one. */
const MORE = '+'
const LAST = '='

/** Puts the pieces of long messages together again: undefined until the last is there. */
export function createJoiner(): (payload: string) => string | undefined {
  let pieces: string[] = []
  return (payload) => {
    if (payload[0] !== MORE && payload[0] !== LAST) return payload
    pieces.push(payload.slice(1))
    if (payload[0] === MORE) return
    const text = pieces.join('')
    pieces = []
    return text
  }
}

/** The text that the browser runs at the start of each document; only the page itself gets the bridge. */
export function pageScript(bridgeSource: string, values: BridgeTransport['values']): string {
  const names: PageNames = {
    comment: COMMENT,
    pieceCharacters: PIECE_CHARACTERS,
    more: MORE,
    last: LAST,
    message: MESSAGE_BINDING,
    signal: SIGNAL_BINDING,
    askAddress: ORIGIN + ASK_PATH,
    keyAddress: ORIGIN + KEY_PATH,
    mac: process.platform === 'darwin',
  }
  return `const ${RECEIVER} = (() => {
  if (window !== window.top || location.origin !== ${JSON.stringify(ORIGIN)}) {
    delete globalThis.${MESSAGE_BINDING}
    delete globalThis.${SIGNAL_BINDING}
    if (window !== window.top) ${GUARDS}
    return
  }
  const { transport, receiver, edit } = (${connectPage})(${JSON.stringify(names)}, ${JSON.stringify(values)}, ${guardPage})
  ;(${takeFrameKeys})('${FRAME_KEY}')
  ;(${offerEditing})(${openMenu}, edit)
  ${bridgeSource}
  bridge.installBridge(transport)
  return receiver
})()`
}

/** For dialogs and frames, which have no keys of a window and no links. */
export const GUARDS =
  `(${guardPage})({ mac: ${process.platform === 'darwin'}, withholds: () => false, leave() {} }),` +
  `(${passKeysUp})('${FRAME_KEY}', ${JSON.stringify(ORIGIN)})`
