import { join, posix } from 'node:path'
import { decodeValue, encodeValue, type PageFrame, type Question } from '#bridge'
import {
  createEvents,
  type Events,
  LOCAL_FILES,
  messageOf,
  QUEUE_SERVICE,
  settledWithin,
  type Unsubscribe,
  withDeadline,
} from '#shared/base'
import type { Target } from '../browser/engine.ts'
import { answerLocalFile } from '../browser/local-files.ts'
import { type Answerer, answerFile, answerRequests, ORIGIN } from '../browser/origin.ts'
import { askQueueService } from '../browser/queue-service.ts'
import type { Session } from '../protocol/devtools.ts'
import type { AppPage, DesktopWindow, KeyPress, PageAddress, PageEvents, PageMessages } from '../types.ts'
import { type Channel, createChannel } from './channel.ts'
import {
  ASK_PATH,
  createJoiner,
  GUARDS,
  KEY_PATH,
  MESSAGE_BINDING,
  SEND_UNSAVED,
  SIGNAL_BINDING,
  UNSAVED_FILES,
} from './page-script.ts'
import { watchPulse } from './pulse.ts'
import type { Frame, Signal } from './transport.in-page.ts'

const FILE_NOT_FOUND = { code: -6, description: 'ERR_FILE_NOT_FOUND' }
const ABORTED = { code: -3, description: 'ERR_ABORTED' }
const FAILED = -2
/** A page that hangs has nothing to say. */
const LAST_WORDS_MS = 500
/** A busy page takes its events late. One that hangs shall be closed all the same. */
const HAND_OVER_MS = 1000
/** A busy machine takes seconds, and drafts that nobody hears of are lost without a question. */
const UNSAVED_MS = 5000

export interface PageState {
  focused: boolean
  frame: Frame
}

/** The page's own `alert`, `confirm` and `prompt`. */
export interface PageQuestion {
  type: 'alert' | 'confirm' | 'prompt'
  message: string
  defaultPrompt?: string
}

export interface PageDeps {
  id: number
  window: DesktopWindow
  pages: string
  /** Runs at the start of each document. */
  script: string
  messages: PageMessages
  onState(state: PageState): void
  onDeveloperTools(): void
  /** The page has not answered for some seconds; called again while that lasts, until it `isOver`. */
  onStalled(isOver: () => boolean): void
  /** `signal`: the question was settled otherwise, or the page went. */
  onQuestion(question: PageQuestion, signal: AbortSignal): Promise<{ accept: boolean; promptText?: string }>
}

export interface PageConnection {
  session: Session
  frameId: string
}

export interface EnginePage extends AppPage {
  /** Nothing while no document stands in the page. */
  connection(): PageConnection | undefined
  /** Answers the page's own requests for one path. */
  serve(path: string, answer: Answerer): Unsubscribe
  emit: Events<PageEvents>['emit']
  /** Resolves when all that was sent so far is on its way into the page. */
  handedOver(): Promise<unknown>
  /** Moves the page into a window that has just opened, and loads there what it showed before. */
  attach(target: Target): Promise<void>
  /** The browser died; `attach` may follow. */
  detach(): void
  destroy(): void
}

interface Document {
  context: number
  channel?: Channel
  join(payload: string): string | undefined
}

const withoutFragment = (url: string) => url.split('#')[0]
/** A PDF may lead to another file beside it. */
const toOutside = (url: string) => url.replace(`${ORIGIN}${LOCAL_FILES}/`, 'file:///')

export function createPage(deps: PageDeps): EnginePage {
  const { messages } = deps
  const events = createEvents<PageEvents>('desktop')
  const served = new Map<string, Answerer>()
  let session: Session | undefined
  let topFrame = ''
  let goal: { address: PageAddress; url: string; folder: string } | undefined
  /** Address of the document that stands in the page. */
  let shown = ''
  /** Only messages of the page's own document count, not those of frames in it. */
  let document: Document | undefined
  let loading: { resolve(): void; reject(error: Error): void } | undefined
  let stopPulse = () => {}
  let question: AbortController | undefined
  let destroyed = false
  let crashed = false
  let zoom = 1

  const settleLoad = (fault?: PageEvents['loadFailed'][0]) => {
    const settle = loading
    loading = undefined
    if (fault) settle?.reject(new Error(fault.description))
    else settle?.resolve()
  }
  const fail = (fault: PageEvents['loadFailed'][0]) => {
    events.emit('loadFailed', fault)
    settleLoad(fault)
  }

  const navigate = async () => {
    const target = goal
    const here = session
    if (!here || !target) return
    if (!(await answerFile(target.folder, target.address.file))) {
      if (target === goal) fail(FILE_NOT_FOUND)
      return
    }
    // What a document says while the next one takes its place does not arrive.
    if (shown) await settledWithin(here.send('Runtime.evaluate', { expression: SEND_UNSAVED }), LAST_WORDS_MS)
    if (target !== goal || here !== session) return
    try {
      const { errorText, loaderId } = await here.send('Page.navigate', { url: target.url })
      if (target !== goal) return
      if (errorText) fail({ code: FAILED, description: errorText })
      else if (!loaderId) await here.send('Page.reload')
    } catch (error) {
      // After the browser's death the page loads again by itself.
      if (here === session) fail({ code: FAILED, description: (error as Error).message })
    }
  }

  const applyZoom = () => {
    const command =
      zoom === 1
        ? session?.send('Emulation.clearDeviceMetricsOverride')
        : session?.send('Emulation.setDeviceMetricsOverride', {
            width: 0,
            height: 0,
            deviceScaleFactor: 0,
            mobile: false,
            scale: zoom,
          })
    command?.catch((error) => console.error('[desktop] zoom:', error.message))
  }

  const answerQuestion = (body: string) => {
    const [channel, args] = decodeValue(body) as Question
    try {
      return { type: 'text/plain; charset=utf-8', body: encodeValue(messages.ask(page, channel, args)) }
    } catch (error) {
      console.error(`[desktop] ${channel}:`, error)
    }
  }
  const answerKey = (key: KeyPress) => {
    let withheld = false
    events.emit('keyDown', key, () => {
      withheld = true
    })
    return { type: 'text/plain', body: withheld ? 'withhold' : '' }
  }

  const answer: Answerer = async (request) => {
    const { url, navigation, topFrame: own, body } = request
    const ours = url.startsWith(`${ORIGIN}/`)
    if (navigation && withoutFragment(url) !== withoutFragment(goal?.url ?? '')) {
      events.emit('leaving', toOutside(url))
      return 'refuse'
    }
    if (!ours) return 'pass'
    const path = decodeURIComponent(new URL(url).pathname)
    if (path === ASK_PATH) return own ? answerQuestion(body) : undefined
    if (path === KEY_PATH) return own ? answerKey(JSON.parse(body)) : undefined
    if (own && served.has(path)) return served.get(path)?.(request)
    if (path.startsWith(`${LOCAL_FILES}/`)) return answerLocalFile(path, request)
    if (path.startsWith(`${QUEUE_SERVICE.path}/`)) return own ? askQueueService(request) : undefined
    // Only what lies beside the page itself: above a replacement page are the user's own data.
    const beside = posix.dirname(`/${goal?.address.file ?? ''}`)
    return answerFile(join(goal?.folder ?? deps.pages, beside), posix.relative(beside, path))
  }

  const takeMessage = ([kind, id, channel, args]: PageFrame) => {
    if (kind === 'm') {
      messages.message(page, channel, args)
      return
    }
    const asker = document?.channel
    messages.request(page, channel, args).then(
      (value) => asker?.send(['a', id, true, value]),
      (error) => asker?.send(['a', id, false, messageOf(error)]),
    )
  }

  const takeSignal = (signal: Signal, from: Session) => {
    if (signal.kind === 'ready') document!.channel = createChannel(from, document!.context, messages.streamOf)
    else if (signal.kind === 'state') deps.onState(signal)
    else if (signal.kind === 'leaving') events.emit('leaving', signal.url)
    else if (signal.kind === 'edit') {
      const press = { type: 'rawKeyDown' as const, commands: [signal.command] }
      from.send('Input.dispatchKeyEvent', press).catch((error) => console.error('[desktop] правка:', error.message))
    } else
      document?.channel?.answerPaths(signal.count).catch((error) => console.error('[desktop] files:', error.message))
  }

  const listen = (from: Session) => {
    /** Where the browser is taking the page by itself: its PDF viewer follows links so, and reloads at a damaged file. */
    let departure: { url: string; reloads: boolean } | undefined
    from.on('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      if (auxData.isDefault && auxData.frameId === topFrame) document = { context: id, join: createJoiner() }
    })
    from.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (executionContextId !== document?.context) return
      if (name === MESSAGE_BINDING) {
        const text = document.join(payload)
        if (text !== undefined) takeMessage(decodeValue(text) as PageFrame)
      } else if (name === SIGNAL_BINDING) takeSignal(JSON.parse(payload), from)
    })
    from.on('Page.frameNavigated', ({ frame }) => {
      // The window opened with a document of its own that nobody asked for.
      if (frame.id !== topFrame || !frame.url.startsWith(`${ORIGIN}/`)) return
      shown = frame.url
      crashed = false
      departure = undefined
      events.emit('navigated', { sameDocument: false })
    })
    from.on('Page.frameStartedNavigating', ({ frameId, navigationType, url }) => {
      if (frameId !== topFrame) return
      const reloads = navigationType === 'reload'
      departure = reloads || navigationType === 'differentDocument' ? { url, reloads } : undefined
    })
    from.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === topFrame) departure = undefined
    })
    from.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== topFrame) return
      shown = url
      events.emit('navigated', { sameDocument: true })
    })
    from.on('Page.loadEventFired', () => {
      if (!goal || withoutFragment(shown) !== withoutFragment(goal.url)) return
      events.emit('loaded')
      settleLoad()
    })
    from.on('Inspector.targetCrashed', () => {
      question?.abort()
      crashed = true
      shown = ''
      document = undefined
      settleLoad(ABORTED)
      events.emit('gone', { reason: 'crashed' })
    })
    from.on('Page.javascriptDialogOpening', async ({ url, type, message, defaultPrompt }) => {
      question = new AbortController()
      const { signal } = question
      const answer = async (reply: { accept: boolean; promptText?: string }) => {
        if (!signal.aborted) await from.send('Page.handleJavaScriptDialog', reply).catch(() => {})
      }
      if (type !== 'beforeunload') {
        // A PDF may have a script. It would speak in our name, and take the keyboard from the panes.
        const isOwn = withoutFragment(url) === withoutFragment(shown)
        return answer(isOwn ? await deps.onQuestion({ type, message, defaultPrompt }, signal) : { accept: false })
      }
      // Who reloads the page means to leave it.
      const reloads = loading !== undefined
      const left = departure
      // At once: the browser shows a question of its own until it has an answer.
      await answer({ accept: reloads })
      if (reloads) return
      // The page objects to all that as it does to the window's end.
      if (left?.reloads) page.reload()
      else if (left) events.emit('leaving', toOutside(left.url))
      else events.emit('closeRefused')
    })
    from.on('Page.javascriptDialogClosed', () => question?.abort())
    from.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      if (type !== 'warning' && type !== 'error') return
      const { url = '', lineNumber = 0 } = stackTrace?.callFrames[0] ?? {}
      const text = args.map(({ value, description }) => description ?? String(value)).join(' ')
      events.emit('console', { level: type, text, source: url, line: lineNumber + 1 })
    })
    from.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const { text, url = '', lineNumber, exception } = exceptionDetails
      const description = exception?.description ?? text
      events.emit('console', { level: 'error', text: description, source: url, line: lineNumber + 1 })
    })
  }

  const page: EnginePage = {
    id: deps.id,
    window: deps.window,

    load(address) {
      const url = new URL(`${ORIGIN}/${address.file}`)
      for (const [name, value] of Object.entries(address.query ?? {})) url.searchParams.set(name, value)
      if (address.fragment) url.hash = address.fragment
      goal = { address, url: url.href, folder: address.folder ?? deps.pages }
      settleLoad(ABORTED)
      return new Promise((resolve, reject) => {
        loading = { resolve, reject }
        void navigate()
      })
    },
    reload() {
      if (goal) page.load(goal.address).catch((error) => console.error('[desktop] reload:', error.message))
    },
    address: () => goal?.url ?? '',
    isDestroyed: () => destroyed,
    isCrashed: () => crashed,
    end: () => void session?.send('Page.crash').catch(() => {}),

    async unsavedFiles() {
      if (!session || !document) return []
      const asked = session.send('Runtime.evaluate', { expression: UNSAVED_FILES, returnByValue: true })
      const answer = await withDeadline(asked, UNSAVED_MS, () => undefined).catch(() => undefined)
      return answer?.result.value ?? []
    },

    send: (channel, ...args) => document?.channel?.send(['e', channel, args]),

    zoom: () => zoom,
    setZoom(factor) {
      if (factor === zoom) return
      zoom = factor
      applyZoom()
    },
    toggleDeveloperTools: () => deps.onDeveloperTools(),

    connection: () => session && document && { session, frameId: topFrame },
    serve(path, answerer) {
      served.set(path, answerer)
      return () => void served.delete(path)
    },

    on: events.on,
    emit: events.emit,
    handedOver: () => settledWithin(document?.channel?.handedOver() ?? Promise.resolve(), HAND_OVER_MS),

    async attach(target) {
      const here = target.session
      topFrame = target.id
      listen(here)
      await Promise.all([
        answerRequests(here, topFrame, answer),
        here.send('Page.enable'),
        here.send('Runtime.enable'),
        here.send('Runtime.addBinding', { name: MESSAGE_BINDING }),
        here.send('Runtime.addBinding', { name: SIGNAL_BINDING }),
        here.send('Page.addScriptToEvaluateOnNewDocument', { source: deps.script }),
        // Keeps Ctrl+W in the PDF viewer from closing the window.
        target.scriptFrames(GUARDS),
      ])
      // From here on a load goes to the page at once.
      session = here
      if (zoom !== 1) applyZoom()
      stopPulse = watchPulse(here, events.emit, deps.onStalled)
      await Promise.all([navigate(), target.resume()])
    },
    detach() {
      stopPulse()
      question?.abort()
      session = undefined
      document = undefined
      shown = ''
      crashed = false
    },
    destroy() {
      if (destroyed) return
      page.detach()
      destroyed = true
      settleLoad(ABORTED)
      events.emit('destroyed')
    },
  }
  return page
}
