import type { Session } from '../protocol/devtools.ts'
import type { Engine } from './engine.ts'
import { answerRequests, ORIGIN } from './origin.ts'

const HELD = 'held'

/** A hidden page through which the main process uses the clipboard. */
export interface Helper {
  /** Runs the function in the page; it must not refer to anything outside itself. */
  run<Args extends unknown[], Result>(
    action: (...args: Args) => Promise<Result> | Result,
    ...args: Args
  ): Promise<Result>
  /** Resolves once the page has the result. The answered function brings it here, which takes seconds for a long text. */
  hold<Result>(action: () => Promise<Result>): Promise<() => Promise<Result>>
  readonly session: Session
}

/** `onLost`: its process died, and it will never answer again. */
export async function openHelper(engine: Pick<Engine, 'openHelper' | 'devtools'>, onLost: () => void): Promise<Helper> {
  const { session, targetId } = await engine.openHelper()
  session.on('Inspector.targetCrashed', () => {
    onLost()
    // Closing it rejects its pending calls. The browser may have gone with it.
    engine.devtools.send('Target.closeTarget', { targetId }).catch(() => {})
  })
  await answerRequests(session, targetId, async () => ({ type: 'text/html', body: '<!doctype html>' }))
  await session.send('Page.enable')
  const loaded = new Promise((resolve) => session.on('Page.loadEventFired', resolve))
  await session.send('Page.navigate', { url: `${ORIGIN}/helper` })
  await loaded
  // The clipboard serves only a page that has the focus; no other page loses it by this.
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
  const evaluate = async (expression: string, returnByValue: boolean) => {
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue,
      objectGroup: HELD,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result
  }
  return {
    session,
    run: async (action, ...args) => (await evaluate(`(${action})(...${JSON.stringify(args)})`, true)).value,
    async hold(action) {
      const { objectId = '' } = await evaluate(`(${action})().then((result) => [result])`, false)
      return async () => {
        const functionDeclaration = 'function () { return this[0] }'
        const held = { objectId, functionDeclaration, returnByValue: true }
        const { result } = await session.send('Runtime.callFunctionOn', held)
        // With what came too late for the one who had asked.
        session.send('Runtime.releaseObjectGroup', { objectGroup: HELD }).catch(() => {})
        return result.value
      }
    },
  }
}
