import { setTimeout as pause } from 'node:timers/promises'
import type { PageProtocol, WebQuestion, WebView } from '#desktop'
import { foldSpaces } from '#shared/base'
import { agentForbiddenUrl, DEFAULT_SEARCH_URL, resolveNavigation } from '#shared/browser'
import { type Acts, createActs, REACH_MS } from './acts.ts'
import { arriveAt } from './arrivals.ts'
import { Documents } from './documents.ts'
import { evaluateInPage } from './evaluation.ts'
import { copies, keyStroke } from './keys.ts'
import { createPicks } from './picks.ts'
import { savePicture } from './picture.ts'
import { findByText, findTarget, readSnapshot, readTargets } from './reading.ts'
import { followRequests } from './requests.ts'
import { GuardedSecrets } from './secrets.ts'
import { Turns } from './turns.ts'
import {
  type ActionResult,
  BrowserCommandError,
  type BrowserCommands,
  type CdpDriverOptions,
  type ClickOptions,
  type DialogAnswer,
  type DriverControl,
  type PickRef,
  type ReplayTarget,
  type ScrollOptions,
  type ScrollResult,
  type SnapshotOptions,
  type SnapshotResult,
  type TypeOptions,
  type VisibilityGrant,
  type WaitOptions,
  type WaitResult,
} from './types.ts'
import { waitInPage } from './waiting.ts'

const COMMAND_MS = 30_000
const NAVIGATE_MS = 45_000
const LETTER_MS = 50
const LOCK_MS = 30_000
const WAIT_MS = 10_000
const MAX_WAIT_MS = 120_000
/** A dialog so soon after a command is its consequence. */
const RECENT_MS = 1000
/** How long an agent's consent holds for a question that comes late. */
const AGREED_MS = 15_000
const LOOK_MS = 100
const NOTES = 6
const NOTE_LENGTH = 300
const UNSEEN = { width: 1280, height: 800 }
const SMALLEST = 8
const HUMAN_TEXT = 'на странице текст человека, и она осталась — открой адрес в новой вкладке (browser_tabs)'
const HUMAN_CAME =
  'человек сам взялся за эту страницу, поэтому дальше ничего не сделано — сделай browser_snapshot: он мог многое изменить'
const SILENT_SITE =
  'сайт уже получил запрос и ещё готовит ответ: дождись его (browser_wait_for). Не нажимай снова и не перезагружай: заказ, оплата или сообщение ушли бы дважды'
const LOADABLE = /^(?:https?:|about:blank$|data:|blob:)/i

interface Driven {
  view: WebView
  documents: Documents
  protocol: PageProtocol
  /** Shared by tabs that have opened one another. */
  family: string
  stopLog(): void
}

/** One command's page. */
interface Turn extends Driven {
  acts: Acts
  signal: AbortSignal
}

interface CommandOptions {
  ms?: number
  /** What the command needs leave for. */
  needs?: 'input' | 'drag' | 'picture'
  /** The command is sent also while the tab shows a page that agents may not see. */
  anywhere?: boolean
  /** The command gives the page texts, choices or files. */
  fillsIn?: boolean
}

const originOf = (view: WebView) => (URL.canParse(view.url()) ? new URL(view.url()).origin : '')

/** By the browser's id of the page: a tab that was opened by an opened one belongs to the first. */
const families = new Map<string, string>()

const GRANTED: VisibilityGrant = { ok: true, restore() {} }

/**
 * An unseen page runs at full speed exactly while its focus is emulated. Even then it gets a frame a second once it
 * changes, unless somebody asks for its pictures: here for one in a million, and small.
 */
async function setPainted(protocol: PageProtocol, painted: boolean): Promise<void> {
  const picture = { format: 'jpeg', quality: 1, maxWidth: 1, maxHeight: 1, everyNthFrame: 1_000_000 } as const
  await Promise.all([
    protocol.send('Emulation.setFocusEmulationEnabled', { enabled: painted }),
    painted ? protocol.send('Page.startScreencast', picture) : protocol.send('Page.stopScreencast'),
  ])
}

/** Drives one tab for an agent through a protocol connection of its own. */
export class CdpDriver implements BrowserCommands, DriverControl {
  private readonly turns: Turns
  private readonly secrets = new GuardedSecrets()
  private readonly picks: ReturnType<typeof createPicks>
  private readonly screen: { width: number; height: number }
  /** The page that is attached, or being attached. */
  private view: WebView | undefined
  private driven: Promise<Driven> | undefined
  private stopFollowing = () => {}
  private awake = false
  private emulated: boolean | undefined
  private generation = 1
  private agreed: DialogAnswer | undefined
  private nextAgreed: DialogAnswer | undefined
  private guarding: Promise<unknown> = Promise.resolve()
  /** When an agent last did something in the page, or led it elsewhere. */
  actedAt = 0
  /** An agent has filled in something in the present document. */
  hasFilledIn = false
  private noteAct = () => {
    this.actedAt = Date.now()
  }
  /** Aborted when the human does something in the page while a command runs. */
  private humanCame = new AbortController()
  private humanDialog: WebQuestion | undefined
  /** The page that was to be left stays. */
  private onStay = () => {}
  private notes: string[] = []

  constructor(private readonly options: CdpDriverOptions) {
    this.screen = options.screen ?? UNSEEN
    this.turns = new Turns(
      (busy) => options.onBusy?.(busy),
      () => (options.page()?.isLeaving() ? SILENT_SITE : 'повтори или перезагрузи её'),
    )
    this.picks = createPicks({
      connect: async () => (await this.attach()).documents,
      url: () => options.page()?.url() ?? '',
      generation: () => this.generation,
      onPicked: (pick) => options.onPicked?.(this.secrets.strike(pick)),
      onMode: (on) => options.onPickMode?.(on),
    })
  }

  navigate(url: string): Promise<ActionResult> {
    const address = resolveNavigation(url, this.options.searchTemplate?.() ?? DEFAULT_SEARCH_URL)
    const isOpen = address && !agentForbiddenUrl(address) && LOADABLE.test(address)
    const refusal = `этот адрес агентам закрыт: ${url.slice(0, 200)} — открой http(s)-страницу`
    return this.command(
      async ({ view, acts }) => {
        if (!isOpen) throw new BrowserCommandError('bad_url', refusal)
        const stayed = new Promise<void>((resolve) => {
          // Until the load has ended, the page's answer would stop the next one too.
          this.onStay = () => {
            const forget = view.on('loadStop', () => {
              forget()
              resolve()
            })
          }
        })
        const refused = stayed.then(() => Promise.reject(new BrowserCommandError('denied', HUMAN_TEXT)))
        this.noteAct()
        await Promise.race([arriveAt(view, address), refused]).finally(() => {
          this.onStay = () => {}
        })
        return { ...(await acts.facts()), navigated: true }
      },
      { ms: NAVIGATE_MS, anywhere: true },
    )
  }

  snapshot({ ref, from }: SnapshotOptions = {}): Promise<SnapshotResult> {
    return this.command(async ({ documents, acts }) => {
      const read = await readSnapshot(documents, { ref: ref && (await this.named(ref)), from })
      return { ...read, ...(await acts.facts()) }
    })
  }

  click(ref: string, options?: ClickOptions): Promise<ActionResult> {
    return this.command(({ acts }) => acts.click(ref, options), { needs: 'input' })
  }
  hover(ref: string): Promise<ActionResult> {
    return this.command(({ acts }) => acts.hover(ref), { needs: 'input' })
  }
  type(ref: string, text: string, how: TypeOptions = {}): Promise<ActionResult> {
    const ms = COMMAND_MS + (how.slowly ? text.length * LETTER_MS : 0)
    return this.command(({ acts }) => acts.type(ref, text, how), { needs: 'input', ms, fillsIn: true })
  }
  fillForm(fields: readonly unknown[], submitRef?: string): Promise<ActionResult> {
    const ms = COMMAND_MS + fields.length * REACH_MS
    return this.command(({ acts }) => acts.fill(fields, submitRef), { needs: 'input', ms, fillsIn: true })
  }
  pressKey(key: string, modifiers?: number): Promise<ActionResult> {
    return this.command(
      ({ acts }) => {
        if (this.secrets.present.length > 0 && copies(keyStroke(key, modifiers)))
          throw new BrowserCommandError('denied', 'на странице сохранённый пароль человека: копировать отсюда нельзя')
        return acts.press(key, modifiers)
      },
      { needs: 'input' },
    )
  }
  scroll(options: ScrollOptions): Promise<ScrollResult> {
    return this.command(({ acts }) => acts.scroll(options), { needs: 'input' })
  }
  drag(fromRef: string, toRef: string): Promise<ActionResult> {
    return this.command(({ acts }) => acts.drag(fromRef, toRef), { needs: 'drag' })
  }
  upload(ref: string, paths: readonly string[]): Promise<ActionResult> {
    return this.command(({ acts }) => acts.upload(ref, paths), { needs: 'input', fillsIn: true })
  }

  waitFor({ ms = WAIT_MS, signal: givenUp, ...conditions }: WaitOptions): Promise<WaitResult> {
    const limitMs = Math.min(Math.max(ms, 0), MAX_WAIT_MS)
    return this.command(
      async ({ view, documents, acts, signal }) => {
        const page = { view, documents, located: this.located }
        const waitedMs = await waitInPage({ ...conditions, ...page, limitMs, signal, givenUp })
        return { ...(await acts.facts()), waitedMs }
      },
      { ms: limitMs + COMMAND_MS },
    )
  }

  evaluate(expression: string): Promise<{ value: unknown }> {
    return this.command(async ({ view, protocol, family, signal }) => {
      if (this.secrets.isGuarded(family))
        throw new BrowserCommandError(
          'denied',
          'на странице сохранённый пароль человека: скрипты закрыты, пока она открыта — работай через snapshot, click и type',
        )
      this.secrets.noteScript(family, originOf(view))
      await view.surface.keepCopies()
      signal.addEventListener('abort', () => {
        protocol.send('Runtime.terminateExecution').catch(() => {}) // it has ended
      })
      this.noteAct()
      return { value: await evaluateInPage(protocol, expression) }
    })
  }

  /** For what the application itself does in the page for an agent: it waits for the human as input does. */
  inTurn<T>(ms: number, job: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const run = (signal: AbortSignal) => {
      this.noteAct()
      return job(this.untilHumanComes(signal))
    }
    return this.turns.run(ms, run, this.options.letHumanFinish)
  }

  screenshot(): Promise<{ path: string; bytes: number }> {
    return this.command(
      ({ view, protocol, documents }) =>
        savePicture(protocol, documents, this.secrets.present).finally(() =>
          // Taking a picture puts back the size that the page had at its beginning.
          view.surface.emulate(this.emulated ? this.screen : undefined),
        ),
      { needs: 'picture' },
    )
  }

  replayTargets(): Promise<ReplayTarget[]> {
    return this.command(({ documents }) => readTargets(documents))
  }
  refOf(target: ReplayTarget): Promise<string> {
    return this.command(({ documents }) => findTarget(documents, target))
  }

  /** Holds for the next command only. */
  expectDialog(answer: DialogAnswer): void {
    this.nextAgreed = answer
  }

  takeOver(ms = LOCK_MS): void {
    this.turns.takeOver(ms)
  }

  refreshViewport(): void {
    if (!this.driven) return
    const { width = 0, height = 0 } = this.options.viewportHint?.() ?? {}
    const emulated = width < SMALLEST || height < SMALLEST
    if (emulated === this.emulated) return
    this.emulated = emulated
    this.view?.surface.emulate(emulated ? this.screen : undefined)
  }

  rest(): void {
    if (this.turns.busy || this.picks.mode() || !this.awake) return
    this.awake = false
    this.driven
      ?.then(({ protocol, documents, stopLog }) => {
        stopLog()
        documents.setDriven(false)
        return setPainted(protocol, false)
      })
      .catch(() => {}) // the page has gone
  }

  dispose(): void {
    this.turns.end(this.view?.isClosed())
    this.picks.dispose()
    this.detach()
  }

  answerDialog(question: WebQuestion, signal: AbortSignal): DialogAnswer | undefined {
    const isAgents = this.turns.busy || Date.now() - this.turns.endedAt < RECENT_MS
    const isAgreed = this.agreed !== undefined && Date.now() - this.turns.endedAt < AGREED_MS
    // He works in the page while an agent only looks at it or waits there.
    const isHumans = question.asked === true && (this.options.humanAt?.() ?? 0) > this.actedAt
    if ((isHumans || (!isAgents && !isAgreed)) && this.options.humanVisible?.()) {
      this.humanDialog = question
      signal.addEventListener('abort', () => {
        if (this.humanDialog === question) this.humanDialog = undefined
      })
      return undefined
    }
    const isLeaving = question.type === 'beforeunload'
    const stays = isLeaving && this.options.keepsWriting?.() === true
    const answer = isLeaving ? { accept: !stays } : (this.agreed ?? { accept: question.type === 'alert' })
    if (!isLeaving) this.agreed = undefined
    if (stays) this.onStay()
    const said = isLeaving
      ? 'страница спросила, можно ли её покинуть'
      : `диалог страницы (${question.type}): «${foldSpaces(question.message.slice(0, NOTE_LENGTH))}»`
    const why = stays ? ': там текст человека, дальше иди в новой вкладке (browser_tabs)' : ''
    this.note(this.secrets.strike(`${said} — ${answer.accept ? 'подтверждено' : 'отклонено'}${why}`))
    return answer
  }

  takeNotes(): string[] {
    return this.notes.splice(0)
  }

  /** No command goes on before the password is guarded. */
  guardSecret(secret: string): Promise<void> {
    const done = this.guard(secret)
    this.guarding = done.catch(() => {})
    return done
  }
  private async guard(secret: string) {
    const { view, family } = await this.attach()
    this.secrets.guard(secret, family)
    if (this.secrets.isScripted(family, originOf(view)))
      throw new BrowserCommandError(
        'denied',
        'на этой странице или в связанной с ней вкладке работал скрипт агента: перезагрузи их, прежде чем вводить сохранённый пароль',
      )
  }

  get pickMode(): boolean {
    return this.picks.mode()
  }
  startPick = () => this.picks.start()
  stopPick = () => this.picks.stop()
  pickAt = (x: number, y: number) => this.picks.at(x, y)
  flashPick = (pick: PickRef) => this.picks.flash(pick)

  /** Runs a command when its turn has come, on a page that an agent may drive. */
  private command<T>(job: (turn: Turn) => Promise<T>, options: CommandOptions = {}): Promise<T> {
    const { ms = COMMAND_MS, needs, anywhere, fillsIn } = options
    const agreed = this.nextAgreed
    this.nextAgreed = undefined
    const { prepareInput, ensureVisible, letHumanFinish } = this.options
    const run = async (signal: AbortSignal) => {
      const mayAct = this.untilHumanComes(signal)
      // A question may come only when the server has answered. What the agent does next speaks for itself.
      if (agreed || needs) this.agreed = agreed
      if (this.humanDialog)
        throw new BrowserCommandError(
          'dialog_open',
          `на странице открыт диалог «${foldSpaces(this.humanDialog.message.slice(0, 100))}» — на него ответит человек. Не дождёшься — открой адрес в новой вкладке (browser_tabs)`,
        )
      const ask = needs && { input: prepareInput, drag: ensureVisible, picture: ensureVisible }[needs]
      const grant = (await ask?.()) ?? GRANTED
      if (!grant.ok) throw new BrowserCommandError(grant.code, grant.message)
      try {
        const driven = await this.attach()
        driven.documents.setDriven(true)
        await this.guarding
        const refuseClosedPage = () => {
          if (!anywhere && agentForbiddenUrl(driven.view.url()))
            throw new BrowserCommandError('bad_url', 'во вкладке страница, закрытая для агентов — открой http(s)-адрес')
        }
        refuseClosedPage()
        if (grant.verifyVisible) await checkVisible(driven)
        if (needs === 'input') await driven.view.surface.keepCopies()
        signal.throwIfAborted()
        if (fillsIn) this.hasFilledIn = true
        const acts = createActs({ ...driven, signal: mayAct, named: this.named, noteAct: this.noteAct })
        // The tab may have begun to load such a page before the command.
        return this.secrets.strike(await job({ ...driven, acts, signal }).finally(refuseClosedPage))
      } catch (error) {
        if (!(error instanceof BrowserCommandError)) throw error
        throw new BrowserCommandError(error.code, this.secrets.strike(error.message))
      } finally {
        grant.restore()
      }
    }
    return this.turns.run(ms, run, needs && needs !== 'picture' ? letHumanFinish : undefined)
  }

  /** The rest of a text would go to the field that he has chosen meanwhile. What was sent before takes its course. */
  private untilHumanComes(signal: AbortSignal): AbortSignal {
    this.humanCame = new AbortController()
    return AbortSignal.any([signal, this.humanCame.signal])
  }

  private async attach(): Promise<Driven> {
    const view = this.options.page()
    if (!view || view.isClosed())
      throw new BrowserCommandError('no_tab', 'у вкладки нет страницы — открой адрес заново')
    if (view !== this.view) {
      this.detach()
      this.view = view
      this.driven = this.connect(view)
      // The next command tries it again.
      this.driven.catch(() => view === this.view && this.detach())
    }
    const driven = await this.driven!
    if (!this.awake) {
      this.awake = true
      await setPainted(driven.protocol, true)
      if (this.options.log) driven.stopLog = followRequests(driven.protocol, this.options.log)
    }
    this.refreshViewport()
    return driven
  }

  private async connect(view: WebView): Promise<Driven> {
    const stops = [
      view.on('navigated', ({ sameDocument }) => {
        if (sameDocument) return
        this.generation++
        this.hasFilledIn = false
        this.secrets.release()
        this.picks.onDocument()
      }),
      // What the page asks after the human's own press is his to answer.
      view.surface.on('gesture', () => {
        this.humanCame.abort(new BrowserCommandError('cancelled', HUMAN_CAME))
        if (this.turns.busy) return
        this.agreed = undefined
        this.driven?.then(({ documents }) => documents.setDriven(false)).catch(() => {}) // the page has gone
      }),
    ]
    this.stopFollowing = () => {
      for (const stop of stops) stop()
    }
    const documents = await Documents.connect(view, this.options.refPrefixes ?? { given: 0 })
    const { protocol } = documents
    const { targetInfo } = await protocol.send('Target.getTargetInfo')
    const opener = targetInfo.canAccessOpener ? targetInfo.openerId : undefined
    const family = opener ? (families.get(opener) ?? opener) : targetInfo.targetId
    families.set(targetInfo.targetId, family)
    return { view, documents, protocol, family, stopLog() {} }
  }

  private detach() {
    this.stopFollowing()
    this.secrets.release()
    this.driven?.then(({ documents }) => documents.close()).catch(() => {}) // it was never attached
    Object.assign(this, { view: undefined, driven: undefined, awake: false, emulated: undefined })
  }

  private note(text: string) {
    if (this.options.onNote) return this.options.onNote(text)
    this.notes = [...this.notes, text].slice(-NOTES)
  }

  /** The ref of an element that an agent calls so. What an earlier command has opened may take a moment to appear. */
  private named = async (given: string): Promise<string> => {
    const end = performance.now() + REACH_MS
    for (;;) {
      const ref = await this.located(given)
      if (ref) return ref
      if (performance.now() > end)
        throw new BrowserCommandError('bad_ref', `на странице нет «${given.slice(0, 80)}» — сделай browser_snapshot`)
      await pause(LOOK_MS)
    }
  }

  /** Also of one that the human has pointed at, as "p2", or on which something is written: nothing where that is nowhere. */
  private located = async (given: string): Promise<string | undefined> => {
    const ref = given.trim()
    if (/^(?:f\d+)?e\d+$/.test(ref)) return ref
    if (!/^p\d+$/.test(ref)) return findByText((await this.attach()).documents, ref)
    const pick = this.options.pickById?.(ref)
    if (!pick) throw new BrowserCommandError('bad_ref', `в этом браузере человек не указывал элемент ${ref}`)
    return this.picks.refOf(pick)
  }
}

async function checkVisible({ documents }: Driven) {
  const state = await documents.withMain((document) => document.evaluate('document.visibilityState'))
  if (state === 'hidden') throw new BrowserCommandError('not_visible', 'страница сейчас не видна — повтори позже')
}
