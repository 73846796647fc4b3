// The frames of one page. Frames of other sites and workers are targets of their own, and each is prepared before it runs.

import type { Protocol } from 'devtools-protocol'
import { createEvents } from '#shared/base'
import type { DevTools, Session } from '../protocol/devtools.ts'
import type { Identity, WebFrame, WebScript, WebViewEvents } from '../web-types.ts'

const BINDING = 'yeltoPost'

/** A document in an isolated world, for the window layer's own use. */
export interface Frame extends WebFrame {
  readonly world: string
  readonly frameId: string
  /** Of the target that runs the frame. */
  readonly session: Session
  readonly contextId: number
}

export interface FramesEvents {
  message: [text: string, frame: Frame]
  console: WebViewEvents['console']
  /** The page's own target, or a frame that is one. It has not run yet: commands sent now come in time. */
  target: [session: Session]
  worker: [session: Session]
}

/** Tells of requests, and keeps nothing of what they brought. */
export const watchNetwork = (session: Session) =>
  session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 })

const LEVELS: Record<string, WebViewEvents['console'][0]['level']> = {
  verbose: 'debug',
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
}

export function introduce(session: Session, { userAgent, acceptLanguage, brands, platform }: Identity) {
  const architecture = process.arch.startsWith('arm') ? 'arm' : 'x86'
  const userAgentMetadata = { brands, platform, platformVersion: '', architecture, model: '', mobile: false }
  return session.send('Network.setUserAgentOverride', { userAgent, acceptLanguage, userAgentMetadata })
}

export function createFrames() {
  const events = createEvents<FramesEvents>('desktop')
  const frames = new Set<Frame>()
  const frameIds = new Set<string>()
  const drops = new Map<string, () => void>()

  function watchConsole(session: Session) {
    const tell = (level: string, text: string, at?: { url?: string; lineNumber?: number }) =>
      events.emit('console', {
        level: LEVELS[level] ?? 'info',
        text,
        source: at?.url ?? '',
        line: (at?.lineNumber ?? -1) + 1,
      })
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) =>
      tell(
        type,
        args.map(({ value, description }) => description ?? String(value)).join(' '),
        stackTrace?.callFrames[0],
      ),
    )
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: thrown }) =>
      tell('error', thrown.exception?.description ?? thrown.text, thrown),
    )
  }

  function watchWorlds(session: Session, mainFrameId: string) {
    /** An isolated world has no origin of its own: it takes that of the frame's own world, which comes first. */
    const origins = new Map<string, string>()
    const own = (contextId?: number) =>
      [...frames].filter((frame) => frame.session === session && (contextId ?? frame.contextId) === frame.contextId)
    const forget = (contextId?: number) => {
      for (const frame of own(contextId)) frames.delete(frame)
    }

    session.on('Runtime.executionContextCreated', ({ context: { id, uniqueId, name, origin, auxData } }) => {
      const frameId: string = auxData?.frameId ?? ''
      if (auxData?.isDefault) origins.set(frameId, /^\w+:\/\/./.test(origin) ? origin : 'null')
      if (auxData?.isDefault || !name) return
      frames.add({
        world: name,
        frameId,
        session,
        contextId: id,
        isMain: frameId === mainFrameId,
        origin: origins.get(frameId) ?? 'null',
        async evaluate(expression, { gesture } = { gesture: false }) {
          // The unique id: after a change of process the plain one may name a document of another site.
          const asked = { expression, uniqueContextId: uniqueId, userGesture: gesture }
          const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
            ...asked,
            awaitPromise: true,
            returnByValue: true,
          })
          if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
          return result.value
        },
      })
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forget(executionContextId))
    session.on('Runtime.executionContextsCleared', () => forget())
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      const [frame] = own(executionContextId)
      if (frame) events.emit('message', payload, frame)
    })
    session.on('Page.frameAttached', ({ frameId }) => frameIds.add(frameId))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      origins.delete(frameId)
      if (reason === 'remove') frameIds.delete(frameId)
    })
    return forget
  }

  /** Prepares the page's target, and from then on all that it starts. The caller lets the page run. */
  function attach(
    devtools: DevTools,
    page: Protocol.Target.AttachedToTargetEvent,
    identity: Identity,
    scripts: readonly WebScript[],
  ) {
    const worlds = new Set(scripts.flatMap(({ world }) => world ?? []))

    function prepare({ sessionId, targetInfo: { targetId, type } }: typeof page): Promise<unknown> {
      const session = devtools.session(sessionId)
      const isFrame = type !== 'worker'
      const forget = isFrame ? watchWorlds(session, page.targetInfo.targetId) : undefined
      const children = new Set<string>()
      drops.set(sessionId, () => {
        for (const child of children) drops.get(child)?.()
        drops.delete(sessionId)
        forget?.()
        devtools.drop(sessionId)
      })
      session.on('Target.attachedToTarget', (child) => {
        children.add(child.sessionId)
        // A frame or worker may go at any moment.
        prepare(child).catch(() => {})
        devtools
          .session(child.sessionId)
          .send('Runtime.runIfWaitingForDebugger')
          .catch(() => {})
      })
      session.on('Target.detachedFromTarget', (child) => {
        children.delete(child.sessionId)
        drops.get(child.sessionId)?.()
      })
      if (!isFrame) {
        events.emit('worker', session)
        return Promise.all([introduce(session, identity), watchNetwork(session)])
      }

      frameIds.add(targetId)
      watchConsole(session)
      const sent = [
        introduce(session, identity),
        watchNetwork(session),
        session.send('Page.enable'),
        session.send('Runtime.enable'),
        ...[...worlds].map((world) =>
          session.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
        ),
        ...scripts.map(({ source, world }) =>
          session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: world, runImmediately: true }),
        ),
        session.send('Target.setAutoAttach', {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: 'iframe' }, { type: 'worker' }],
        }),
      ]
      events.emit('target', session)
      return Promise.all(sent)
    }
    return prepare(page)
  }

  return {
    attach,
    on: events.on,
    /** In the order in which their documents began. */
    inWorld: (world: string): Frame[] => [...frames].filter((frame) => frame.world === world),
    has: (frameId: string): boolean => frameIds.has(frameId),
    close() {
      for (const drop of [...drops.values()]) drop()
    },
  }
}

export type Frames = ReturnType<typeof createFrames>
