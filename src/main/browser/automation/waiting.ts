import { setTimeout as pause } from 'node:timers/promises'
import type { WebView } from '#desktop'
import { readableUrl } from '#shared/browser'
import type { Documents } from './documents.ts'
import { hasText } from './reading.ts'
import { BrowserCommandError, type WaitOptions } from './types.ts'

const POLL_MS = 100

/** A part of the address; `*` stands for anything. */
function matches(url: string, wanted: string): boolean {
  let from = 0
  for (const part of wanted.split('*')) {
    const at = url.indexOf(part, from)
    if (at < 0) return false
    from = at + part.length
  }
  return true
}

async function isGone(documents: Documents, located: Promise<string | undefined>): Promise<boolean> {
  try {
    const ref = await located
    return !ref || !(await documents.withRef(ref, (document, number) => document.call('reach', 'isShown', number)))
  } catch (error) {
    if (error instanceof BrowserCommandError && ['stale_ref', 'pick_gone'].includes(error.code)) return true
    throw error
  }
}

interface Waiting extends Pick<WaitOptions, 'text' | 'beyondTyped' | 'refGone' | 'urlMatches'> {
  view: WebView
  documents: Documents
  located(ref: string): Promise<string | undefined>
  limitMs: number
  signal: AbortSignal
  /** Of whoever waits for the answer. */
  givenUp?: AbortSignal
}

/** Answers after how long all conditions held. Without any it only waits. */
export async function waitInPage(waiting: Waiting): Promise<number> {
  const { view, documents, located, text, beyondTyped = false, refGone, urlMatches, limitMs, signal, givenUp } = waiting
  const conditions: [what: string, isMet: () => boolean | Promise<boolean>][] = []
  if (text) conditions.push([`текст «${text}»`, () => hasText(documents, text, beyondTyped)])
  if (urlMatches) {
    // The agent may have read the address, which it sees without a password.
    const isThere = () => [view.url(), readableUrl(view.url())].some((url) => matches(url, urlMatches))
    conditions.push([`адрес ${urlMatches}`, isThere])
  }
  if (refGone) conditions.push([`исчезновение ${refGone}`, () => isGone(documents, located(refGone))])

  const startedAt = performance.now()
  for (;;) {
    if (givenUp?.aborted) throw new BrowserCommandError('cancelled', 'ожидание отменено')
    signal.throwIfAborted()
    const missing: string[] = []
    for (const [what, isMet] of conditions) if (!(await isMet())) missing.push(what)
    const passed = performance.now() - startedAt
    if (passed >= limitMs && missing.length > 0)
      throw new BrowserCommandError(
        'wait_timeout',
        `не дождались за ${limitMs / 1000} с: ${missing.join(', ')} — посмотри browser_snapshot`,
      )
    if (conditions.length > 0 ? missing.length === 0 : passed >= limitMs) return Math.round(passed)
    await pause(Math.min(POLL_MS, Math.max(1, limitMs - passed)))
  }
}
