import type { ChatEngine } from '../engine.ts'

export type EngineState = Pick<
  ChatEngine,
  'alive' | 'busy' | 'isOnItsOwn' | 'goesOnLater' | 'awaitsHelpers' | 'lastActivity' | 'sessionId' | 'pendingRequests'
>

/** An engine whose state is read anew at each look. */
export const withState = (state: () => EngineState, rest: Omit<ChatEngine, keyof EngineState>): ChatEngine => ({
  ...rest,
  get alive() {
    return state().alive
  },
  get busy() {
    return state().busy
  },
  get isOnItsOwn() {
    return state().isOnItsOwn
  },
  get goesOnLater() {
    return state().goesOnLater
  },
  get awaitsHelpers() {
    return state().awaitsHelpers
  },
  get lastActivity() {
    return state().lastActivity
  },
  get sessionId() {
    return state().sessionId
  },
  get pendingRequests() {
    return state().pendingRequests
  },
})
