// The documents of one page, each with the driver's tools in it, and the refs by which agents name their elements.

import { randomUUID } from 'node:crypto'
import type { PageProtocol, WebView } from '#desktop'
import type { Outline, Spot, Trouble } from './page/messages.ts'
import { DRIVER_WORLD, type PageTools, pageScript } from './page/script.ts'
import { BrowserCommandError, type RefPrefixes } from './types.ts'

/** Of the elements that may hide a closed shadow root so many are looked into at a time; each costs a question. */
const SUSPECTS = 300
/** Closed shadow roots lie in one another seldom, and never deeper than a few. */
const DEPTH = 4
/** A frame of another process comes into view a moment after the page has asked for it. */
const FRAME_RETRY_MS = 50
/** On a busy machine a single look may take all the time there is, and such a frame needs three. */
const LEAST_LOOKS = 4

export const FRAME_DEPTH = 5

type Session = Pick<PageProtocol, 'send' | 'on'>
type Methods<Tool> = Extract<
  keyof { [Key in keyof Tool as Tool[Key] extends (...args: never) => unknown ? Key : never]: 1 },
  string
>
type Answer<Tool, Name extends keyof Tool> = Tool[Name] extends (...args: never) => infer Result
  ? Awaited<Result>
  : never
type Args<Tool, Name extends keyof Tool> = Tool[Name] extends (...args: infer List) => unknown ? List : never

/** The document has been left, or its page is gone. */
class DocumentGone extends Error {}

export class PageDocument {
  /** The newest number of an element that was told. */
  last: number
  private readonly tools = `yelto_${randomUUID().replaceAll('-', '')}`

  private constructor(
    readonly session: Session,
    readonly contextId: number,
    /** "e", or "f2e" in a frame or another tab: refs are this and the element's number. */
    readonly prefix: string,
    readonly first: number,
    /** The element in which this document lies. */
    readonly owner?: { document: PageDocument; number: number },
  ) {
    this.last = first
  }

  static async open(
    session: Session,
    frameId: string,
    prefix: string,
    first: number,
    owner?: PageDocument['owner'],
  ): Promise<PageDocument> {
    const { executionContextId } = await session
      .send('Page.createIsolatedWorld', { frameId, worldName: DRIVER_WORLD })
      .catch((error) => {
        throw new DocumentGone(error.message)
      })
    const document = new PageDocument(session, executionContextId, prefix, first, owner)
    await document.evaluate(pageScript(document.tools, first))
    return document
  }

  /** Answers a value, or the id of an object. */
  async evaluate(expression: string, asObject?: { group: string }): Promise<unknown> {
    const how = { awaitPromise: true, returnByValue: !asObject, objectGroup: asObject?.group }
    const answer = await this.session
      .send('Runtime.evaluate', { expression, contextId: this.contextId, ...how })
      .catch((error) => {
        throw new DocumentGone(error.message)
      })
    const thrown = answer.exceptionDetails?.exception?.description ?? answer.exceptionDetails?.text
    // Another document may have got the number of this one's world.
    if (thrown?.includes(`${this.tools} is not defined`)) throw new DocumentGone(thrown)
    if (thrown) throw new Error(thrown)
    return asObject ? answer.result.objectId : answer.result.value
  }

  /** Calls one of the tools in the page. */
  async call<Part extends keyof PageTools, Name extends Methods<PageTools[Part]>>(
    part: Part,
    name: Name,
    ...args: Args<PageTools[Part], Name>
  ): Promise<Answer<PageTools[Part], Name>> {
    const given = args.map((arg) => JSON.stringify(arg) ?? 'undefined').join()
    return (await this.evaluate(`${this.tools}.${part}.${String(name)}(${given})`)) as Answer<PageTools[Part], Name>
  }

  /** `start`: an expression for the element that is read. */
  async outline(start: string, most: number): Promise<Outline> {
    return (await this.evaluate(`${this.tools}.outline.read(${start}, '${this.prefix}', ${most})`)) as Outline
  }
  /** For expressions that name an element. */
  element = (number: number): string => `${this.tools}.tree.element(${number})`

  /** Hands an element to the job as an object of the protocol; nothing when there is none. */
  async withObject<T>(expression: string, job: (objectId: string) => Promise<T>): Promise<T | undefined> {
    const group = randomUUID()
    try {
      const objectId = (await this.evaluate(`${this.tools}.${expression}`, { group })) as string | undefined
      return objectId ? await job(objectId) : undefined
    } finally {
      this.session.send('Runtime.releaseObjectGroup', { objectGroup: group }).catch(() => {}) // gone with its document
    }
  }

  /** Calls a function of the tools with a node that the engine knows by this number. */
  async withNode(backendNodeId: number, body: string): Promise<unknown> {
    const { object } = await this.session.send('DOM.resolveNode', { backendNodeId, executionContextId: this.contextId })
    const { objectId } = object
    const functionDeclaration = `function () { const tools = ${this.tools}; ${body} }`
    const called = { functionDeclaration, objectId, returnByValue: true, awaitPromise: true }
    const { result, exceptionDetails } = await this.session.send('Runtime.callFunctionOn', called)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  /**
   * Repeats the reading while it meets elements that may hold closed shadow roots, and finds some: only the protocol
   * gets into those.
   */
  async reading<Found extends { suspects: number; last?: number }>(read: () => Promise<Found>): Promise<Found> {
    for (let depth = 1; ; depth++) {
      const found = await read()
      this.last = Math.max(this.last, found.last ?? 0)
      if (found.suspects === 0 || depth > DEPTH || !(await this.openRoots())) return found
    }
  }

  private async openRoots(): Promise<boolean> {
    const opened = await this.withObject(`tree.takeSuspects(${SUSPECTS})`, async (listId) => {
      const { result } = await this.session.send('Runtime.getProperties', { objectId: listId, ownProperties: true })
      const hosts = result.flatMap(({ name, value }) => (/^\d+$/.test(name) && value?.objectId) || [])
      return Promise.all(hosts.map((objectId) => this.openRoot(objectId)))
    })
    return opened?.includes(true) ?? false
  }

  private async openRoot(objectId: string): Promise<boolean> {
    const { node } = await this.session.send('DOM.describeNode', { objectId, depth: 0 })
    const root = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType === 'closed')
    if (!root) return false
    const place = { backendNodeId: root.backendNodeId, executionContextId: this.contextId }
    const { object } = await this.session.send('DOM.resolveNode', place)
    await this.session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function (root) { ${this.tools}.tree.addRoot(this, root) }`,
      objectId,
      arguments: [{ objectId: object.objectId }],
    })
    return true
  }
}

const staleRef = (ref: string) =>
  new BrowserCommandError(
    'stale_ref',
    `элемента ${ref} больше нет на странице — сделай browser_snapshot и возьми новый`,
  )

const tellDriven = (session: Session, enabled: boolean) =>
  void session.send('Emulation.setAutomationOverride', { enabled }).catch(() => {}) // the frame has gone

interface ReachOptions {
  forClick?: boolean
  wake?(at: Spot): Promise<unknown>
}

/** All documents of a page through a connection of their own. */
export class Documents {
  /** Frames that run in another process, by the frame's id. */
  private readonly sessions = new Map<string, { id: string; session: Session }>()
  private readonly open = new Map<string, PageDocument>()
  private main: PageDocument | undefined
  /** All that its refs have begun with. */
  private readonly prefixes = new Set<string>()
  private readonly mainPrefix: string
  private driven = false

  private constructor(
    readonly protocol: PageProtocol,
    private readonly refPrefixes: RefPrefixes,
  ) {
    this.mainPrefix = this.nextPrefix()
  }

  static async connect(view: WebView, refPrefixes: RefPrefixes): Promise<Documents> {
    const documents = new Documents(await view.openProtocol(), refPrefixes)
    await documents.follow(documents.protocol)
    return documents
  }

  private nextPrefix(): string {
    const number = this.refPrefixes.given++
    const prefix = number === 0 ? 'e' : `f${number}e`
    this.prefixes.add(prefix)
    return prefix
  }

  private follow(session: Session) {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
      const child = this.protocol.child(sessionId)
      this.sessions.set(targetId, { id: sessionId, session: child })
      if (this.driven) tellDriven(child, true)
      this.follow(child).catch(() => {}) // the frame has gone at once
    })
    session.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.protocol.dropChild(sessionId)
      for (const [frameId, { id }] of this.sessions) if (id === sessionId) this.sessions.delete(frameId)
    })
    const filter = [{ type: 'iframe' }]
    return session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter,
    })
  }

  /** Sites may ask whether a program acts in their page (`navigator.webdriver`), and hear the truth. */
  setDriven(driven: boolean): void {
    if (driven === this.driven) return
    this.driven = driven
    for (const session of this.connections()) tellDriven(session, driven)
  }

  /** Runs the job with the main frame's present document; once more when that is left meanwhile. */
  async withMain<T>(job: (document: PageDocument) => Promise<T>): Promise<T> {
    for (let tries = 3; ; tries--) {
      try {
        this.main ??= await this.openMain()
        return await job(this.main)
      } catch (error) {
        if (!(error instanceof DocumentGone)) throw error
        this.leaveMain()
        if (tries === 0)
          throw new BrowserCommandError('closed', 'страница закрыта или ещё не открылась — повтори команду')
      }
    }
  }

  private left = 0
  private leaveMain() {
    this.left = Math.max(this.left, this.main?.last ?? 0)
    this.main = undefined
    this.open.clear()
  }

  private async openMain(): Promise<PageDocument> {
    const { frameTree } = await this.protocol.send('Page.getFrameTree').catch((error) => {
      throw new DocumentGone(error.message)
    })
    // Numbers go on, so that a ref of an earlier document never names another element.
    return PageDocument.open(this.protocol, frameTree.frame.id, this.mainPrefix, this.left)
  }

  /** The document in a frame; nothing while it has none. */
  async inFrame(document: PageDocument, number: number): Promise<PageDocument | undefined> {
    const frameId = await document.withObject(`tree.element(${number})`, async (objectId) => {
      const { node } = await document.session.send('DOM.describeNode', { objectId, depth: 0 })
      return node.frameId
    })
    if (!frameId) return undefined
    const known = this.open.get(frameId)
    const session = this.sessions.get(frameId)?.session ?? document.session
    if (known?.session === session && (await known.call('tree', 'last').catch(() => undefined)) !== undefined)
      return known
    try {
      const opened = await PageDocument.open(session, frameId, this.nextPrefix(), 0, { document, number })
      this.open.set(frameId, opened)
      return opened
    } catch (error) {
      if (error instanceof DocumentGone) return undefined
      throw error
    }
  }

  /** The connections to the page and to its frames in other processes. */
  connections(): Session[] {
    return [this.protocol, ...[...this.sessions.values()].map(({ session }) => session)]
  }

  /** The main frame's document, then those of its frames. */
  async *all(): AsyncGenerator<PageDocument> {
    const main = await this.withMain(async (document) => {
      // One that was left is opened anew.
      await document.call('tree', 'last')
      return document
    })
    let level = [main]
    for (let depth = 0; level.length > 0 && depth <= FRAME_DEPTH; depth++) {
      const next: PageDocument[] = []
      for (const document of level) {
        yield document
        // A frame may go at any moment.
        for (const number of await document.call('outline', 'frames').catch(() => [])) {
          const inner = await this.inFrame(document, number).catch(() => undefined)
          if (inner) next.push(inner)
        }
      }
      level = next
    }
  }

  /** The place of a ref. Rejects for one that was never given here, or whose document has been left. */
  async find(ref: string): Promise<{ document: PageDocument; number: number }> {
    const [, prefix = '', digits] = /^((?:f\d+)?e)(\d+)$/.exec(ref.trim()) ?? []
    const number = Number(digits)
    const isMain = prefix === this.mainPrefix
    const document = isMain ? this.main : [...this.open.values()].find((each) => each.prefix === prefix)
    const wasGiven = isMain ? number <= Math.max(this.left, this.main?.last ?? 0) : this.prefixes.has(prefix)
    if (!digits || number === 0 || !wasGiven || (document && number > document.last))
      throw new BrowserCommandError(
        'bad_ref',
        `в этой вкладке нет элемента «${ref.slice(0, 40)}» — возьми ref вида e12 из browser_snapshot`,
      )
    if (!document || number <= document.first) throw staleRef(ref)
    return { document, number }
  }

  /** Like a call of the tools, for an element that the agent has named. */
  async withRef<T>(ref: string, job: (document: PageDocument, number: number) => Promise<T>): Promise<T> {
    const { document, number } = await this.find(ref)
    try {
      return await job(document, number)
    } catch (error) {
      throw error instanceof DocumentGone ? staleRef(ref) : error
    }
  }

  /**
   * Where to click for an element, in pixels of the page. Waits until it is free and stands still. `wake`: points at what
   * the element lies in, as a human does before he clicks on a button that shows only then.
   */
  async reach(ref: string, ms: number, { forClick = false, wake }: ReachOptions = {}): Promise<Spot> {
    return this.withRef(ref, async (document, number) => {
      const end = performance.now() + ms
      let last: Spot | undefined
      for (let looks = 1; ; looks++) {
        const left = end - performance.now()
        let found: Spot | Trouble = await document.call('reach', 'reach', number, Math.max(0, left), forClick)
        for (let { owner } = document; owner && 'x' in found; { owner } = owner.document)
          found = await owner.document.call('reach', 'throughFrame', owner.number, found)
        if ('x' in found) {
          // A frame of another process may still be on its way into view.
          if (!document.owner || (last?.x === found.x && last.y === found.y)) return found
          last = found
        }
        if ('trouble' in found && found.trouble === 'asleep' && !document.owner) await wake?.(found.at)
        if ((left <= 0 && looks >= LEAST_LOOKS) || ('trouble' in found && found.trouble === 'stale'))
          throw troubleError(ref, 'x' in found ? { trouble: 'hidden' } : found)
        if (document.owner || 'trouble' in found) await new Promise((resolve) => setTimeout(resolve, FRAME_RETRY_MS))
      }
    })
  }

  /** Where an element is free to be used as the page stands now, in pixels of the page. */
  async spotOf(ref: string): Promise<Spot | undefined> {
    return this.withRef(ref, async (document, number) => {
      let found = await document.call('reach', 'look', number)
      for (let { owner } = document; owner && 'x' in found; { owner } = owner.document)
        found = await owner.document.call('reach', 'throughFrame', owner.number, found)
      return 'x' in found ? found : undefined
    })
  }

  close(): void {
    this.protocol.close()
  }
}

export function troubleError(ref: string, { trouble, by }: Trouble): BrowserCommandError {
  const texts = {
    asleep: `элемент ${ref} не принимает мышь — наведи на то, в чём он лежит (how: hover), и сделай browser_snapshot`,
    hidden: `элемент ${ref} не виден на странице — открой то, в чём он лежит, или сделай browser_snapshot`,
    disabled: `элемент ${ref} выключен (disabled) — сначала выполни то, чего ждёт страница`,
    covered: `поверх элемента ${ref} лежит ${by} — закрой это или подожди, затем повтори`,
    readonly: `поле ${ref} не для ввода (readonly) — нажми на него: страница даст выбрать значение`,
    'no-field': `${ref} — не поле ввода`,
  }
  if (trouble === 'stale') return staleRef(ref)
  return new BrowserCommandError(trouble === 'no-field' ? 'bad_ref' : 'not_visible', texts[trouble])
}
