import type { Session } from '../protocol/devtools.ts'
import type { Engine } from './engine.ts'
import { answerRequests, ORIGIN } from './origin.ts'

/** A hidden page through which the main process uses the clipboard. */
export interface Helper {
  /** Runs the function in the page; it must not refer to anything outside itself. */
  run<Args extends unknown[], Result>(
    action: (...args: Args) => Promise<Result> | Result,
    ...args: Args
  ): Promise<Result>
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
  return {
    session,
    async run(action, ...args) {
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression: `(${action})(...${JSON.stringify(args)})`,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
  }
}
