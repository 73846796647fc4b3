import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  EXTENSION_LIMITS,
  EXTENSION_WORLD,
  extensionScripts,
  type FromExtension,
  type ToExtension,
  tellExtension,
} from '#bridge'
import type { SealedRules, WebHost, WebView } from '#desktop'
import { isRecord, messageOf, serialQueue, textOrEmpty } from '#shared/base'
import { JsonAnswer } from './types.ts'

/** The window layer's name for what sends a text out of a page's isolated world. */
const SEND = 'yeltoPost'

/** So many errors of a page go to the log, for whoever writes the extension. */
const REPORTED_ERRORS = 20
const ERROR_LENGTH = 500

export interface PageDeps {
  web: WebHost
  /** The extension's id. */
  id: string
  answer: SealedRules['answer']
  /** The hidden page, which runs the extension's main module. */
  runtime: boolean
  request(page: ExtensionPage, method: string, args: unknown[]): Promise<unknown>
  ready(): void
  finished(requestId: string, outcome: { value: unknown } | { error: Error }): void
}

export interface ExtensionPage {
  readonly view: WebView
  readonly runtime: boolean
  /** Resolves when the document and its scripts have come, rejects when it could not. */
  load(path: string): Promise<void>
  tell(message: ToExtension): void
  /** Resolves when the page's scripts are free. */
  pulse(): Promise<unknown>
}

/** A page of an extension with its end of the bridge. */
export function openExtensionPage(deps: PageDeps): ExtensionPage {
  const { web, runtime } = deps
  const origin = `https://${deps.id}.yelto-extension.invalid`
  const view = web.sealedView({ origin, answer: deps.answer, scripts: extensionScripts(SEND) })
  const turns = serialQueue()
  let open = 0
  let reported = 0

  const evaluate = (script: string) =>
    // The page may go at any moment, and nobody waits for its answers then.
    view
      .mainFrame(EXTENSION_WORLD)
      ?.evaluate(script)
      .catch(() => {})

  async function answerRequest(given: Record<string, unknown>, length: number): Promise<unknown> {
    const { method, args } = given
    const isAllowed = open < EXTENSION_LIMITS.open && length <= EXTENSION_LIMITS.request
    if (!isAllowed || typeof method !== 'string' || !Array.isArray(args)) throw new Error('Недопустимый запрос SDK')
    open++
    try {
      // Sixteen long ones at once would hold up everything else.
      await turns.run(nextTurn)
      return await deps.request(page, method, args)
    } finally {
      open--
    }
  }

  async function answer(given: Record<string, unknown>, length: number) {
    const ask = Number(given.ask)
    const json = await answerRequest(given, length).then(
      (value) =>
        `{"answer":${ask},"value":${value instanceof JsonAnswer ? value.json : JSON.stringify(value ?? null)}}`,
      (error) => JSON.stringify({ answer: ask, error: messageOf(error) } satisfies ToExtension),
    )
    void evaluate(tellExtension(json))
  }

  function take(given: Record<string, unknown>, length: number) {
    if ('ask' in given) return void answer(given, length)
    // Only the main module is asked to do something.
    if (!runtime) return
    if ('ready' in given) return deps.ready()
    const failed = 'error' in given || length > EXTENSION_LIMITS.result
    const outcome = failed ? { error: new Error('Ошибка результата расширения') } : { value: given.value ?? null }
    deps.finished(textOrEmpty(given.requestId), outcome)
  }

  view.on('message', (world, text, frame) => {
    if (world !== EXTENSION_WORLD || !frame.isMain) return
    const message: unknown = JSON.parse(text) satisfies FromExtension
    if (isRecord(message)) take(message, text.length)
  })

  view.on('console', ({ level, text }) => {
    if (level !== 'error' || reported++ >= REPORTED_ERRORS) return
    console.error(`[extensions] ${deps.id}: ${text.slice(0, ERROR_LENGTH)}`)
  })

  const page: ExtensionPage = {
    view,
    runtime,
    load: (path) =>
      new Promise((resolve, reject) => {
        // A blank page stood there before.
        view.on('navigated', () => view.on('loadStop', resolve))
        view.on('loadFailed', ({ description }) =>
          reject(new Error(`Страница расширения не открылась: ${description}`)),
        )
        view.on('closed', () => reject(new Error('Расширение остановлено')))
        view.load(origin + path)
      }),
    tell: (message) => void evaluate(tellExtension(JSON.stringify(message))),
    pulse: async () => evaluate('0'),
  }
  return page
}
