// What an agent does with the elements of a page, by real input.

import { stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import type { PageProtocol, WebView } from '#desktop'
import { isRecord, withDeadline } from '#shared/base'
import { watchArrival } from './arrivals.ts'
import { type Documents, type PageDocument, troubleError } from './documents.ts'
import { createHand } from './hand.ts'
import { keyStroke } from './keys.ts'
import type { Outcome, Spot } from './page/messages.ts'
import {
  type ActionResult,
  BrowserCommandError,
  type ClickOptions,
  type PageFacts,
  SCROLL_DIRECTIONS,
  type ScrollOptions,
  type ScrollResult,
  type TypeOptions,
} from './types.ts'

/** How long a command waits for an element to come free. */
export const REACH_MS = 2500
/** A chooser opens in the click, or when a script has thought it over. */
const CHOOSER_MS = 3000
const WANTS_FILE = 'Страница просит выбрать файл: отдай его через browser_upload с той же ссылкой.'
const SHOWN_LENGTH = 200
const CLOSED: ActionResult = { url: '', title: '', navigated: false, closed: true }
/** An element may move on under the mouse. It is tried again at least so often, and until its time is up. */
const CLICK_TRIES = 2
const SCROLL_PIXELS = 500

export interface ActsDeps {
  view: WebView
  protocol: PageProtocol
  documents: Documents
  /** Aborted when the human takes over or does something in the page: from then on nothing reaches it. */
  signal: AbortSignal
  /** The ref of an element for what the agent calls it. */
  named(ref: string): Promise<string>
  /** Called with all that goes to the page as input. */
  noteAct(): void
}

const bad = (message: string) => new BrowserCommandError('bad_request', message)

/** What a single command may do on the page. */
export function createActs({ view, protocol, documents, signal, named, noteAct }: ActsDeps) {
  const hand = createHand(protocol, signal, noteAct)

  async function facts(): Promise<PageFacts> {
    const title = await documents.withMain((document) => document.evaluate('document.title'))
    return { url: view.url(), title: String(title) }
  }
  const stayed = async (): Promise<ActionResult> => ({ ...(await facts()), navigated: false })
  const reach = (ref: string, how?: { forClick: boolean }) =>
    documents.reach(ref, REACH_MS, { ...how, wake: (at) => hand.move(at) })

  /** Sends input to an armed document and waits for where it leads. `judge`: what the page saw, if it still stands. */
  async function acting(
    document: PageDocument,
    act: () => Promise<unknown>,
    judge?: (outcome: Outcome) => void,
  ): Promise<ActionResult> {
    const arrival = watchArrival(view)
    const remarks: string[] = []
    const stopTaking = view.surface.takeFileChoices(() => {
      remarks.push(WANTS_FILE)
    })
    try {
      await act()
      // The document that the input has led away from cannot answer.
      const outcome = await document.call('reach', 'outcome').catch(() => undefined)
      if (view.isClosed()) return CLOSED
      if (outcome) judge?.(outcome)
      const isMain = !document.owner
      const leaves = isMain && (outcome?.leaving ?? true)
      if (leaves || arrival.navigated()) await arrival.settled(leaves)
      const stands = !leaves && isMain && outcome
      const now = stands ? { url: view.url(), title: outcome.title } : await facts()
      return { ...now, navigated: arrival.navigated(), ...(remarks.length > 0 && { remarks }) }
    } catch (error) {
      if (!view.isClosed() || signal.aborted) throw error
      return CLOSED
    } finally {
      arrival.stop()
      stopTaking()
    }
  }

  async function click(given: string, options?: ClickOptions): Promise<ActionResult> {
    let ref = await named(given)
    const end = performance.now() + REACH_MS
    for (let tries = 0; ; tries++) {
      const spot = await reach(ref, { forClick: true }).catch((error) => {
        // Some pages draw a row anew as soon as the mouse is on it.
        if (tries === 0 || ref === given.trim() || error.code !== 'stale_ref') throw error
      })
      if (!spot) {
        ref = await named(given)
        continue
      }
      let met = true
      const judge = ({ click: verdict }: Outcome) => {
        met = verdict === 'hit'
        // What would have met something else was kept from the page, so that it can be tried again.
        const isLast = tries >= CLICK_TRIES && performance.now() > end
        if (!met && (isLast || verdict === 'none'))
          throw troubleError(given, { trouble: 'covered', by: 'другой элемент: страница сдвинулась' })
      }
      const result = await documents.withRef(ref, (document) =>
        acting(document, () => hand.click(spot, options), judge),
      )
      if (met) return result
    }
  }

  async function press(key: string, modifiers?: number): Promise<ActionResult> {
    const stroke = keyStroke(key, modifiers)
    return documents.withMain(async (document) => {
      await document.call('reach', 'arm')
      return acting(document, () => hand.stroke(stroke))
    })
  }

  async function setValue(document: PageDocument, ref: string, number: number, value: string) {
    signal.throwIfAborted()
    const { refused } = await document.call('fields', 'setValue', number, value)
    const advice = 'возьми значение из browser_snapshot или в виде 2026-12-31, 09:30'
    if (refused) throw bad(`поле ${ref} не приняло «${value}»: ${advice}`)
  }

  async function write(text: string, { clear, slowly }: TypeOptions) {
    if (clear && (slowly || !text)) await hand.stroke(keyStroke('Delete'))
    if (!slowly) return text && hand.insert(text)
    for (const letter of text) {
      if (letter === '\n') await hand.stroke(keyStroke('Enter'))
      else await (/^[\w ]$/.test(letter) ? hand.stroke(keyStroke(letter)) : hand.letter(letter))
    }
  }

  /** Answers what the field shows now, if that is not what was typed. */
  const enter = (ref: string, text: string, how: TypeOptions): Promise<string | undefined> =>
    documents.withRef(ref, async (document, number) => {
      const kind = await document.call('fields', 'kindOf', number)
      if (kind === 'value') {
        await setValue(document, ref, number, text)
        return
      }
      if (kind !== 'text' && kind !== 'secret') {
        const isThere = await document.call('reach', 'isThere', number)
        throw troubleError(ref, { trouble: isThere ? 'no-field' : 'stale' })
      }
      await hand.click(await reach(ref))
      const begun = await document.call('fields', 'begin', number, how.clear ?? false, text)
      if ('trouble' in begun) throw troubleError(ref, begun)
      await write(begun.text, how)
      const { value, refused } = await document.call('fields', 'typed', number, begun.before, begun.text)
      if (refused) throw new BrowserCommandError('not_visible', `поле ${ref} не приняло текст`)
      if (value.includes(text.trimEnd()) || value.includes(begun.text) || kind === 'secret') return
      const shown = value.length > SHOWN_LENGTH ? `${value.slice(0, SHOWN_LENGTH)}…` : value
      return shown ? `В поле ${ref} теперь «${shown}».` : `Поле ${ref} теперь пустое: страница забрала текст.`
    })

  /** Answers whether it is something that is on or off. */
  const flip = (ref: string, value: unknown) =>
    documents.withRef(ref, async (document, number) => {
      if ((await document.call('fields', 'kindOf', number)) !== 'toggle') return false
      const isOn = () => document.call('fields', 'isOn', number)
      const wanted = typeof value === 'boolean' ? value : !/^(?:|0|false|no|off|нет)$/i.test(String(value))
      if ((await isOn()) === wanted) return true
      await click(ref)
      if ((await isOn()) !== wanted)
        throw new BrowserCommandError('not_visible', `переключатель ${ref} не переключился`)
      return true
    })

  const middle = () =>
    documents.withMain((document) => document.evaluate('({ x: innerWidth / 2, y: innerHeight / 2 })')) as Promise<Spot>

  /** Clicks on the element and gives the files to what the page then asks with, as a human does. */
  async function choose(ref: string, paths: readonly string[]): Promise<boolean> {
    let stop = () => {}
    const asked = new Promise<true>((resolve, reject) => {
      stop = view.surface.takeFileChoices((give) => give(paths).then(() => resolve(true), reject))
    })
    try {
      await hand.click(await reach(ref))
      return await withDeadline(asked, CHOOSER_MS, () => false as const)
    } finally {
      stop()
    }
  }

  return {
    facts,
    click,
    press,

    async hover(ref: string) {
      await hand.move(await reach(await named(ref)))
      return stayed()
    },

    async type(given: string, text: string, how: TypeOptions) {
      const remark = await enter(await named(given), text, how)
      const result = await (how.submit ? press('Enter') : stayed())
      return remark ? { ...result, remarks: [remark, ...(result.remarks ?? [])] } : result
    },

    async fill(fields: readonly unknown[], submitRef?: string) {
      const remarks: string[] = []
      for (const field of fields) {
        const { ref, value } = isRecord(field) ? field : {}
        if (typeof ref !== 'string' || !['string', 'number', 'boolean'].includes(typeof value))
          throw bad('каждое поле — это {ref, value}')
        const known = await named(ref)
        const remark = (await flip(known, value)) ? undefined : await enter(known, String(value), { clear: true })
        if (remark) remarks.push(remark)
      }
      const result = await (submitRef ? click(submitRef) : stayed())
      return { ...result, ...(remarks.length > 0 && { remarks: [...remarks, ...(result.remarks ?? [])] }) }
    },

    async scroll({ ref: given, direction, amount }: ScrollOptions): Promise<ScrollResult> {
      const ref = given && (await named(given))
      if (ref && !direction) {
        await reach(ref)
        return { ...(await stayed()), moved: true }
      }
      const way = SCROLL_DIRECTIONS.find((known) => known === (direction || 'down'))
      if (!way) throw bad(`direction: ${SCROLL_DIRECTIONS.join(', ')}`)
      const by = Math.abs(amount || SCROLL_PIXELS) * (way === 'up' || way === 'left' ? -1 : 1)
      const [x, y] = way === 'up' || way === 'down' ? [0, by] : [by, 0]
      signal.throwIfAborted()
      const turn = (document: PageDocument, number?: number) => document.call('reach', 'scroll', x, y, number)
      const moved = await (ref ? documents.withRef(ref, turn) : documents.withMain((document) => turn(document)))
      // Maps and carousels move by the wheel alone.
      if (!moved) await hand.wheel(ref ? await reach(ref) : await middle(), x, y)
      return { ...(await stayed()), moved }
    },

    async drag(fromRef: string, toRef: string) {
      const [from, to] = [await named(fromRef), await named(toRef)]
      await reach(from)
      await reach(to)
      const start = await reach(from)
      // What lies further away comes into view when the element is already in the hand.
      await hand.drag(start, (await documents.spotOf(to)) ?? (() => reach(to)))
      return stayed()
    },

    async upload(given: string, paths: readonly string[]) {
      for (const path of paths) {
        const isFile = isAbsolute(path) && (await stat(path).catch(() => undefined))?.isFile()
        if (!isFile) throw bad(`нет такого файла: ${path}`)
      }
      const ref = await named(given)
      const isDone = await documents.withRef(ref, (document, number) =>
        document.withObject(`fields.fileField(${number})`, async (objectId) => {
          signal.throwIfAborted()
          await document.session.send('DOM.setFileInputFiles', { files: [...paths], objectId })
          return true
        }),
      )
      if (!isDone && !(await choose(ref, paths)))
        throw new BrowserCommandError(
          'bad_ref',
          `${given} не просит файла: нужна кнопка или поле, которые его выбирают`,
        )
      return stayed()
    },
  }
}

export type Acts = ReturnType<typeof createActs>
