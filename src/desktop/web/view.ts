import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { Protocol } from 'devtools-protocol'
import { createEvents, serialQueue, settledWithin, withDeadline } from '#shared/base'
import type { Session } from '../protocol/devtools.ts'
import type { ViewHandlers, WebScript, WebView, WebViewEvents, WindowOpenRequest } from '../web-types.ts'
import { whenAttached } from './attached.ts'
import { createFrames, type Frame, type Frames } from './frames.ts'
import { followNavigation, WEB_ADDRESS } from './navigation.ts'
import type { AttachedPage, WebProcess } from './process.ts'
import { watchRefusals } from './refusals.ts'
import type { RequestDeps } from './requests.ts'
import { PERMISSIONS } from './site-settings.ts'
import { readStream } from './streams.ts'
import { SURFACE_SCRIPT, SURFACE_WORLD } from './surface/frame-script.ts'
import type { TabFacts } from './tab-extension.in-page.ts'
import { asksToStay, type ViewSignal, watchFrame } from './view.in-page.ts'

const WORLD = 'yelto-view'
const PDF = 'application/pdf'
const PRINT_EVENT = 'yelto-print'
const OWN_SCRIPTS: WebScript[] = [
  SURFACE_SCRIPT,
  { world: WORLD, source: `(${watchFrame})(${JSON.stringify(WEB_ADDRESS.source)}, '${PRINT_EVENT}')` },
  // For both the engine would open a window of its own, which nobody sees.
  {
    source: `window.print = () => void navigation.dispatchEvent(new Event('${PRINT_EVENT}'))
      Object.defineProperty(Document.prototype, 'pictureInPictureEnabled', { value: false })`,
  },
]
const ACCESS_DENIED = `Promise.all(${JSON.stringify(PERMISSIONS)}.map((name) => navigator.permissions.query({ name })))
  .then((answers) => answers.some(({ state }) => state === 'denied'))`
const LENT = `${JSON.stringify(PERMISSIONS)}.some((name) => document.featurePolicy.allowsFeature(name))`
/** A page may stay for days without loading a document, while the user switches a proxy on. */
const RULES_FRESH_MS = 1000
/** A page that does not answer for so long while the user wants to leave it is in an endless loop. */
const STUCK_MS = 1500

/** What a page asks so soon after a press is an answer to it. */
const ASKED_MS = 2000

/** A view's page in its process. */
export interface LivePage {
  process: WebProcess
  session: Session
  targetId: string
}

/** A view as the window layer itself sees it. */
export interface EngineView extends Omit<WebView, 'surface' | 'openDevTools'> {
  /** Rejects when the view has ended before it had a page. */
  page(): Promise<LivePage>
  readonly handlers: ViewHandlers
  readonly frames: Frames
  /** Runs the job once the page is prepared, in the order of the calls. A failure means that the page has gone. */
  withPage(job: (page: LivePage) => unknown): void
  /** What it is to show is still on its way: until then the engine paints a white sheet. */
  isBlank(): boolean
  /** A shown page is painted, has the focus and runs at full speed. */
  setShown(shown: boolean): void
  /** The page waits for an answer of the human, and the engine drops all input. */
  isAsking(): boolean
  whenAnswered(): Promise<void>
  /**
   * Since `beganAt` or somewhat before, the engine drops input for the page, or did so: a question is open, or another page
   * has come in front.
   */
  noteDropping(beganAt: number): void
  onDropping(listener: (beganAt: number) => void): void
  /** The human leaves the page for a question that came by itself. */
  turnToQuestion(): void
  /** The human has pressed a button or key in the page. `types`: it writes text, and so asks for nothing. */
  notePress(types: boolean): void
  /** What the page does now may be its answer to a press of the human, `withinMs` ago at most. */
  isAsked(withinMs?: number): boolean
  /** Gives the view its page, which has not run yet. */
  attach(process: WebProcess, page: AttachedPage): void
  takeFacts(facts: TabFacts): void
  /** A worker of this origin, which belongs to no page, was refused a local address. */
  takeRefusal(origin: string): void
  end(by: WebViewEvents['closed'][0]): void
  fail(error: Error): void
}

/** What a page runs before its own scripts, and who judges its requests. */
export interface PageRules {
  scripts: readonly WebScript[]
  guard(session: Session, deps: RequestDeps): Promise<unknown>
}

/** The views whose pages may reach each other's scripts. While one asks something, the engine may drop the input of all. */
export type Family = Set<Pick<EngineView, 'noteDropping'>>

export interface ViewDeps {
  rules: PageRules
  handlers: ViewHandlers
  /** Makes another view of the same partition, for a page that exists already. */
  adopt(process: WebProcess, page: AttachedPage, handlers: ViewHandlers, family?: Family): WebView
  family?: Family
}

type OpenIntent = Omit<WindowOpenRequest, 'accept' | 'asked'>

/** The engine lists the bars of a window that is to be a tab; a pop-up has none. */
function intentOf({ url, windowFeatures }: Protocol.Page.WindowOpenEvent): OpenIntent {
  if (windowFeatures.includes('toolbar')) return { url, disposition: 'foreground-tab' }
  const [width, height] = ['width=', 'height='].map((name) =>
    Number(windowFeatures.find((feature) => feature.startsWith(name))?.slice(name.length)),
  )
  return { url, disposition: 'new-window', size: width && height ? { width, height } : undefined }
}

export function createView({
  rules,
  handlers,
  adopt,
  family = new Set(),
}: ViewDeps): EngineView & Pick<WebView, 'openDevTools'> {
  const events = createEvents<WebViewEvents>('desktop')
  const frames = createFrames()
  const facts = { title: '', icon: '', audible: false, zoom: 1 }
  let live: LivePage | undefined
  let navigation: ReturnType<typeof followNavigation> | undefined
  let leaving = new AbortController()
  let question: { beganAt: number; open: AbortController; askAgain?: () => void } | undefined
  /** Called when the page has its answer. */
  let waiting: (() => void)[] = []
  let onDropping: Parameters<EngineView['onDropping']>[0] = () => {}
  let pressedAt = Number.NEGATIVE_INFINITY
  const isAsked = (withinMs = ASKED_MS) => performance.now() - pressedAt < withinMs
  let isCalled = false
  let closed = false
  let crashed = false
  let shown = false
  let awake = false
  let form: { url: string; body: string } | undefined
  let prepared!: { resolve(page: LivePage): void; reject(error: Error): void }
  const ready = new Promise<LivePage>((resolve, reject) => {
    prepared = { resolve, reject }
  })
  const withPage: EngineView['withPage'] = (job) => void ready.then((page) => closed || job(page)).catch(() => {})
  ready.catch(() => {})

  /** A script that never ends would keep the next document from coming. */
  async function unstick({ session }: LivePage) {
    if (crashed || question || navigation?.isUnderWay()) return
    const answer = session.send('Runtime.evaluate', { expression: '0' })
    const terminate = () => question || navigation?.isUnderWay() || session.send('Runtime.terminateExecution')
    await settledWithin(withDeadline(answer, STUCK_MS, terminate), 2 * STUCK_MS)
  }

  const departures = serialQueue()
  const leave = (go: (page: LivePage) => unknown) => {
    // The first document of a restored or woken page comes by itself.
    if (view.url()) pressedAt = performance.now()
    withPage((page) => departures.run(() => unstick(page)).then(() => go(page)))
  }

  // A background tab of the engine is painted and unthrottled exactly while its focus is emulated.
  const applyActivity = () =>
    withPage(({ session }) => session.send('Emulation.setFocusEmulationEnabled', { enabled: shown || awake }))

  function watchWindows(session: Session) {
    const expect = (intent: OpenIntent) =>
      live?.process.expectWindow(live.targetId, (page) => {
        const { process } = live!
        let accepted = false
        const accept = (own: ViewHandlers) => {
          accepted = true
          return adopt(process, page, own, page.targetInfo.canAccessOpener ? family : undefined)
        }
        if (!closed) handlers.windowOpen({ ...intent, asked: isAsked(), accept })
        return accepted
      })
    session.on('Page.windowOpen', (opened) => expect(intentOf(opened)))
    // A link that is clicked with the middle button or a modifier.
    session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (disposition === 'newTab') expect({ url, disposition: 'background-tab' })
      if (disposition === 'newWindow') expect({ url, disposition: 'foreground-tab' })
    })
  }

  function watchDialogs(session: Session) {
    session.on('Page.javascriptDialogOpening', ({ type, url, message, defaultPrompt }) => {
      const beganAt = Date.now()
      async function ask(asked: boolean) {
        const open = new AbortController()
        question = { beganAt, open, askAgain: asked ? undefined : () => ask(true) }
        const reply = await handlers
          .dialog({ type, url, message, defaultPrompt, asked }, open.signal)
          .catch(() => ({ accept: false }))
        if (!open.signal.aborted) await session.send('Page.handleJavaScriptDialog', reply).catch(() => {})
      }
      void ask(isAsked())
      view.noteDropping(beganAt)
    })
    session.on('Page.javascriptDialogClosed', endQuestion)
  }

  /** Only a page that was refused has lost the permission. */
  async function isSocketRefused(url: string) {
    const denied = await view
      .mainFrame(WORLD)
      ?.evaluate(ACCESS_DENIED)
      .catch(() => false)
    return Boolean(denied && (await live?.process.reach.leadsToLocal(url)))
  }

  function tellRefused() {
    if (!closed && /^https?:/.test(view.url())) events.emit('localRefused', new URL(view.url()).origin)
  }
  /** A frame of another site may do what the page around it lends; else no answer of the user helps it. */
  async function tellRefusedIn(session: Session) {
    const root = frames.inWorld(WORLD).find((frame) => frame.session === session)
    if (!root || root.isMain || (await root.evaluate(LENT).catch(() => false))) tellRefused()
  }
  /** What frames and workers are refused, the page around them is. */
  const watchOwnRefusals = (session: Session) =>
    watchRefusals(session, {
      canAllow: (url) => live?.process.reach.canAllow(url) ?? false,
      isSocketRefused,
      tell: () => tellRefusedIn(session),
    })

  function keepRulesFresh({ process, session }: LivePage) {
    let appliedAt = 0
    session.on('Network.requestWillBeSent', ({ request }) => {
      if (Date.now() - appliedAt < RULES_FRESH_MS) return
      appliedAt = Date.now()
      process.reach.applyRules(request.url).catch(() => {}) // the extension did not load
    })
  }

  function endQuestion() {
    if (question) for (const other of family) if (other !== view) other.noteDropping(question.beganAt)
    question?.open.abort()
    question = undefined
    for (const go of waiting) go()
    waiting = []
  }

  function onLeaving() {
    crashed = false
    leaving.abort()
    leaving = new AbortController()
  }

  /** Of a site that gives the document out only once, or of a page's own making, nothing can be had. */
  async function documentOf(url: string): Promise<Uint8Array> {
    if (url.startsWith('file:')) return readFile(fileURLToPath(url))
    const answer = await view.fetch(url, { maxBytes: Number.POSITIVE_INFINITY }).catch(() => undefined)
    if (answer?.body && answer.type.startsWith(PDF)) return answer.body
    throw new Error('скачайте документ кнопкой над ним и откройте в программе для PDF.')
  }

  frames.on('worker', watchOwnRefusals)
  frames.on('target', (session) => {
    watchWindows(session)
    watchOwnRefusals(session)
    const deps = {
      handlers,
      mainFrameId: () => live?.targetId ?? '',
      url: view.url,
      onExternal: (url: string) => events.emit('external', url, isAsked()),
      applyRules: async (url: string, isPage: boolean) => live?.process.reach.applyRules(url, isPage),
      takeForm(url: string) {
        if (form?.url !== url) return
        const { body } = form
        form = undefined
        return body
      },
      leaving: () => leaving.signal,
      async letReturn(url: string, frameId: string) {
        const origin = frames.inWorld(WORLD).findLast((frame) => frame.frameId === frameId)?.origin ?? 'null'
        const isForeign = origin !== 'null' && origin !== new URL(view.url()).origin
        return isForeign ? live?.process.reach.letReturn(url, view.url()) : undefined
      },
    }
    rules.guard(session, deps).catch(() => {}) // a frame that went at once
  })
  frames.on('console', (details) => events.emit('console', details))
  frames.on('message', (text, frame) => {
    if (frame.world === SURFACE_WORLD) return
    if (frame.world !== WORLD) return events.emit('message', frame.world, text, frame)
    const signal = JSON.parse(text) as ViewSignal
    if ('external' in signal) events.emit('external', signal.external, isAsked())
    else if ('print' in signal) events.emit('print', frame.isMain)
    else events.emit('fullscreen', signal.fullscreen)
  })

  const view: ReturnType<typeof createView> = {
    page: () => ready,
    handlers,
    frames,
    withPage,
    on: events.on,

    attach(process, page) {
      const { targetId } = page.targetInfo
      if (closed) return process.closePage(targetId)
      const session = process.devtools.session(page.sessionId)
      live = { process, session, targetId }
      navigation = followNavigation(session, targetId, {
        emit: (...event) => closed || events.emit(...event),
        failureOf: process.failureOf,
        onLeaving,
      })
      watchDialogs(session)
      keepRulesFresh(live)
      session.on('Inspector.targetCrashed', () => {
        endQuestion()
        onLeaving()
        crashed = true
        events.emit('crashed')
      })
      // A page that another one opened answers nothing before it runs, but keeps the order of the commands.
      Promise.all([
        frames.attach(process.devtools, page, process.identity, [...OWN_SCRIPTS, ...rules.scripts]),
        session.send('Runtime.runIfWaitingForDebugger'),
      ])
        .catch((error) => closed || console.error('[desktop] веб-страница подготовлена не вся:', error.message))
        .then(() => prepared.resolve(live!))
    },

    isAsking: () => question !== undefined,
    noteDropping: (beganAt) => onDropping(beganAt),
    onDropping(listener) {
      onDropping = listener
    },
    whenAnswered: () => new Promise((resolve) => (question ? void waiting.push(resolve) : resolve())),
    turnToQuestion() {
      const again = question?.askAgain
      if (!again) return
      question?.open.abort()
      again()
    },
    isAsked,
    notePress(types) {
      pressedAt = types ? Number.NEGATIVE_INFINITY : performance.now()
    },

    takeFacts(told) {
      for (const name of ['title', 'icon', 'audible', 'zoom'] as const) {
        const value = told[name]
        if (value === undefined || value === facts[name] || closed) continue
        Object.assign(facts, { [name]: value })
        events.emit(name, value as never)
      }
    },

    takeRefusal(origin) {
      if (view.url().startsWith(`${origin}/`)) tellRefused()
    },

    end(by) {
      if (closed) return
      closed = true
      prepared.reject(new Error('the view is closed'))
      endQuestion()
      family.delete(view)
      leaving.abort()
      frames.close()
      if (by === 'owner') live?.process.closePage(live.targetId)
      events.emit('closed', by)
    },

    fail(error) {
      console.error('[desktop] веб-страница не открылась:', error.message)
      view.end('lost')
    },

    setShown(now) {
      if (now === shown) return
      shown = now
      applyActivity()
      withPage(({ process, targetId }) => process.setFront(targetId, shown))
    },

    load(url) {
      if (!WEB_ADDRESS.test(url)) return events.emit('external', url, isAsked())
      isCalled = true
      leave(() => navigation?.load(url))
    },
    runFirst: (source) =>
      withPage(async ({ session }) => {
        const script = { source, worldName: WORLD }
        const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', script)
        const forget = events.on('navigated', ({ sameDocument }) => {
          if (sameDocument) return
          forget()
          session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }).catch(() => {}) // the page has gone
        })
      }),
    post(url, fields) {
      form = { url: new URL(url).href, body: new URLSearchParams(fields).toString() }
      view.load(form.url)
    },
    reload: (options) => leave(({ session }) => whenAttached(() => session.send('Page.reload', { ...options }))),
    stop: () => withPage(({ session }) => session.send('Page.stopLoading')),
    goBack: () => leave(() => navigation?.go('back')),
    goForward: () => leave(() => navigation?.go('forward')),
    close: () => view.end('owner'),
    async asksToStay() {
      if (crashed) return false
      // It can answer nothing while a question of its own is open.
      if (question) return true
      const ask = (frame: Frame) =>
        withDeadline(frame.evaluate(`(${asksToStay})()`), STUCK_MS, () => true).catch(() => false)
      return (await Promise.all(frames.inWorld(WORLD).map(ask))).includes(true)
    },

    url: () => navigation?.url() ?? '',
    isBlank: () => (isCalled && !view.url()) || navigation?.isFirstUnderWay() === true,
    canGoBack: () => navigation?.can('back') ?? false,
    canGoForward: () => navigation?.can('forward') ?? false,
    isPosted: () => navigation?.isPosted() ?? false,
    isLeaving: () => navigation?.isUnderWay() ?? false,
    isClosed: () => closed,
    // Every view of this desktop is the engine's.
    waitsWith: (other) => family.has(other as WebView & EngineView),
    isAudible: () => facts.audible,
    setMuted: (muted) => withPage(({ process, targetId }) => process.tellTab({ targetId, muted })),
    zoom: () => facts.zoom,
    setZoom(zoom) {
      view.takeFacts({ zoom })
      withPage(({ process, targetId }) => process.tellTab({ targetId, zoom }))
    },
    keepAwake(now) {
      awake = now
      applyActivity()
    },
    exitFullscreen: () =>
      withPage(() =>
        view.mainFrame(WORLD)?.evaluate('document.fullscreenElement && document.exitFullscreen()', { gesture: true }),
      ),

    mainFrame: (world) => frames.inWorld(world).findLast(({ isMain }) => isMain),
    innerFrames: (world) => frames.inWorld(world).filter(({ isMain }) => !isMain),

    async fetch(url, { maxBytes }) {
      const { session, targetId } = await ready
      const options = { disableCache: false, includeCredentials: true }
      const { resource } = await session.send('Network.loadNetworkResource', { frameId: targetId, url, options })
      const { httpStatusCode: status, headers = {}, stream, netErrorName } = resource
      if (!status) throw new Error(netErrorName)
      const [, type = ''] = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type') ?? []
      return { status, type, body: stream ? await readStream(session, stream, maxBytes) : undefined }
    },

    async printToPdf() {
      const { session } = await ready
      const { frame } = (await session.send('Page.getFrameTree')).frameTree
      // Of a PDF the engine would print the viewer around it.
      if (frame.mimeType === PDF) return documentOf(frame.url)
      const { stream = '' } = await session.send('Page.printToPDF', { transferMode: 'ReturnAsStream' })
      return (await readStream(session, stream)) ?? new Uint8Array()
    },

    async openProtocol() {
      const { process, targetId } = await ready
      return process.openProtocol(targetId)
    },

    async openDevTools(own) {
      const { process, targetId } = await ready
      const page = await process.openDevTools(targetId)
      const session = process.devtools.session(page.sessionId)
      // The developer tools open a window of their own, to which nothing attaches, and stand still until it is let run.
      session.on('Page.windowOpen', () => session.send('Runtime.runIfWaitingForDebugger').catch(() => {}))
      return adopt(process, page, own)
    },
  }
  family.add(view)
  return view
}
