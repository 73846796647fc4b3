import type { DevTools, Session } from '../protocol/devtools.ts'

/** Runs `source` in each document of the frames below `parent` that live in other processes, and of theirs. */
export async function scriptFrames(devtools: DevTools, parent: Session, source: string): Promise<void> {
  parent.on('Target.attachedToTarget', ({ sessionId }) => {
    const frame = devtools.session(sessionId)
    void Promise.allSettled([
      // The calls fail for a frame that has gone already.
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }),
      scriptFrames(devtools, frame, source),
    ])
  })
  parent.on('Target.detachedFromTarget', ({ sessionId }) => devtools.drop(sessionId))
  await parent.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'iframe' }],
  })
}
