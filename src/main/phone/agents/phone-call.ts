import { humanFinishes, isAtWork, pause, systemClock } from '#main/base/timing'
import { messageOf } from '#shared/base'
import type { PhoneAgentTouch, PhonePoint, PhoneState } from '#shared/phone'
import { type PhoneDriver, PhoneError, type PhoneNode, type PhoneScreen, RELEASED } from '../driver.ts'
import type { Size } from '../screen/nodes.ts'
import { type ReadOptions, type Recognise, read } from '../screen/read.ts'
import type { RefTable } from '../screen/refs.ts'
import { isSameScreen } from '../screen/same.ts'
import { diffScreens, formatScreen } from '../screen/text.ts'

/** What the tools use of the phone manager. */
export interface PhonesForAgents {
  scan(): Promise<unknown>
  list(): PhoneState
  /** As the user reads it. */
  nameOf(id: string): string
  /** Connects it when needed. Without a device it chooses one. */
  ensureReady(device?: string): Promise<{ id: string; driver: PhoneDriver }>
  /** The user has let go of the phone since then. */
  isReleased(id: string): boolean
  /** Keeps the live picture, by which `settle` sees changes. */
  agentWatch(id: string): unknown
  settle(id: string, maxMs?: number, quietMs?: number): Promise<void>
  /** The number of the picture that the phone shows now; nothing while nobody sees it. */
  picture(id: string): number | undefined
  noteApp(id: string, app: string): void
  agentTouch(touch: PhoneAgentTouch): void
  /** When the human last did something on the phone's picture. */
  humanAt(id: string): number
  /** Answers whether the human has done it; nothing when he does not answer. */
  askHuman(id: string, reason: string, timeoutMs: number, signal: AbortSignal): Promise<boolean | undefined>
}

interface Seen {
  /** Of the elements' names. */
  series: number
  app: string
  nodes: readonly PhoneNode[]
}

/** What an agent knows of a phone. Two agents have names of their own for the same elements. */
export interface PhoneView {
  refs: RefTable
  /** The series of names that the agent has read: looking for a text also takes snapshots, which it isn't shown. */
  told?: number
  /** With this the next snapshot is compared, to tell the agent what has changed. */
  seen?: Seen
  /** The screen of the last snapshot lay on its side. */
  lying?: boolean
  /** What the phone showed at the last snapshot; nothing once the agent has done something, which may show late. */
  picture?: number
}

interface Snapshot {
  screen: PhoneScreen
  nodes: PhoneNode[]
  before: Seen
}

type Point = Pick<PhonePoint, 'x' | 'y'>

const isLying = ({ w, h }: Size): boolean => w > h

const MAX_LINES = 120
/** "Try again" of the phone's own message would make agents pay or send twice. */
const UNREADABLE = 'действие выполнено, но экран прочитать не удалось — посмотри его через phone_snapshot'
/** The way to the phone broke before its answer came. */
const UNANSWERED = new Set<unknown>(['unreachable', 'timeout'])
const MAYBE_DONE = 'Возможно, действие всё же выполнено: прежде чем повторять, посмотри экран через phone_snapshot'

const HUMAN_WORKS = 'человек сейчас сам работает на телефоне — повтори позже'
const HUMAN_ACTED =
  'человек сам взялся за телефон, поэтому дальше ничего не сделано — посмотри экран через phone_snapshot'

export function clipLines(text: string): string {
  const lines = text.split('\n')
  const more = lines.length - 1 - MAX_LINES
  if (more <= 0) return text
  return [...lines.slice(0, -more), `… ещё ${more} строк — сузь через phone_snapshot find:"…"`].join('\n')
}

export const changesOf = ({ before, screen, nodes }: Snapshot, coords = false): string =>
  diffScreens(before.app, before.nodes, screen, nodes, { coords }).text

/** One call of an agent on one phone. */
export class PhoneCall {
  /** Since then the phone is the agent's, until the human does something there. */
  private begunAt = 0

  constructor(
    readonly id: string,
    private readonly phone: PhoneDriver,
    readonly phones: PhonesForAgents,
    readonly signal: AbortSignal,
    readonly view: PhoneView,
    private readonly recognise: Recognise,
    /** Answers what ends the call. */
    readonly callHuman: (reason: string) => () => void,
  ) {}

  /** To be asked for anew for each act: a command takes seconds, in which the user may let go of the phone. */
  get driver(): PhoneDriver {
    this.refuseCancelled()
    // An Android phone takes commands also without a connection.
    if (this.phones.isReleased(this.id)) throw new PhoneError('released', RELEASED)
    return this.phone
  }

  /** To be called before the first act, and before its place is looked up: the human may scroll meanwhile. */
  async letHumanFinish(): Promise<void> {
    const isFree = await humanFinishes(() => isAtWork(this.phones.humanAt(this.id)), this.signal)
    if (!isFree) throw new PhoneError('human_took_over', HUMAN_WORKS)
    this.begunAt = Date.now()
  }

  /** Does something that must not happen twice unawares. */
  async act(command: (phone: PhoneDriver) => Promise<void>): Promise<void> {
    const { driver } = this
    // He may have opened another field, or another chat.
    if (this.phones.humanAt(this.id) >= this.begunAt) throw new PhoneError('human_took_over', HUMAN_ACTED)
    this.view.picture = undefined
    try {
      await command(driver)
    } catch (error) {
      const { code } = error as { code?: string }
      if (!code || !UNANSWERED.has(code)) throw error
      throw new PhoneError(code, `${messageOf(error)}. ${MAYBE_DONE}`)
    }
  }

  refuseCancelled(): void {
    if (this.signal.aborted) throw new PhoneError('cancelled', 'отменено')
  }

  async snapshot(options?: ReadOptions): Promise<Snapshot> {
    // What changes while it is read may be missing.
    const picture = this.phones.picture(this.id)
    const screen = await read(this.driver, this.recognise, this.signal, options)
    const { refs, seen } = this.view
    const nodes = refs.assign(screen)
    const before = this.knowsNames() && seen?.series === refs.series ? seen : { series: 0, app: '', nodes: [] }
    this.view.seen = { series: refs.series, app: screen.app, nodes }
    this.view.lying = isLying(screen)
    this.view.picture = picture
    this.phones.noteApp(this.id, screen.app)
    return { screen, nodes, before }
  }

  /**
   * Reads the picture too while the screen is there of which the agent was shown such texts: they would lose their names, and
   * count as gone. On all others that takes seconds for nothing, as a picture always has some text, be it the time of day.
   */
  lookAgain(): Promise<Snapshot> {
    const { app, nodes = [] } = this.view.seen ?? {}
    const ofTree = nodes.filter(({ role }) => role !== 'ocr')
    const isThere = (tree: PhoneScreen) => tree.app === app && isSameScreen(ofTree, tree.nodes)
    return this.snapshot({ ocr: ofTree.length < nodes.length && isThere })
  }

  private knowsNames(): boolean {
    return this.view.told === this.view.refs.series
  }

  /** The phone still shows what it did at the last snapshot. */
  private isUnchanged(): boolean {
    const { picture } = this.view
    return picture !== undefined && picture === this.phones.picture(this.id)
  }

  /** The agent is shown names of the last snapshot. */
  tellNames(): void {
    this.view.told = this.view.refs.series
  }

  /** Does something with snapshots that the agent isn't shown: the next report tells what has changed since those it was. */
  async unseen<Result>(work: () => Promise<Result>): Promise<Result> {
    const { seen } = this.view
    try {
      return await work()
    } finally {
      this.view.seen = seen
    }
  }

  /**
   * The element that the agent knows by this name, in its place of now: since the agent has read of it, a message, the
   * user or another agent may have moved it.
   */
  async named(ref: string): Promise<PhoneNode | undefined> {
    if (this.knowsNames() && !this.isUnchanged()) {
      await this.phones.settle(this.id)
      await this.unseen(() => this.lookAgain())
    }
    const node = this.knowsNames() ? this.view.refs.find(ref) : undefined
    const size = this.driver.size()
    if (node && size.w > 0 && isLying(size) !== this.view.lying)
      throw new PhoneError('stale', `телефон повернули, ${ref} теперь в другом месте — сделай phone_snapshot`)
    return node
  }

  /** The screen after an action: what has changed, with "full" all of it. */
  async report(then: unknown): Promise<string> {
    await this.phones.settle(this.id)
    const snapshot = await this.lookAgain()
    this.tellNames()
    return clipLines(then === 'full' ? formatScreen(snapshot.screen, snapshot.nodes) : changesOf(snapshot))
  }

  /** `done` happened, whether or not the screen can be read afterwards. */
  async withReport(done: string, then: unknown): Promise<string> {
    if (then === 'none') return done
    return `${done}\n${await this.report(then).catch(() => UNREADABLE)}`
  }

  /** Drivers take only places on the screen. */
  onScreen({ x, y }: Point): Point {
    const { w, h } = this.driver.size()
    const limited = (value: number, end: number) => (end > 0 ? Math.min(end, Math.max(0, value)) : value)
    return { x: limited(x, w), y: limited(y, h) }
  }

  /** Shows the human what the agent is doing. */
  mark(kind: PhoneAgentTouch['kind'], { at, to, label }: { at?: Point; to?: Point; label?: string }): void {
    const { w, h } = this.driver.size()
    const part = (value: number, of: number) => (of > 0 ? value / of : 0.5)
    this.phones.agentTouch({
      deviceId: this.id,
      kind,
      ...(at && { x: part(at.x, w), y: part(at.y, h) }),
      ...(to && { x2: part(to.x, w), y2: part(to.y, h) }),
      ...(label !== undefined && { label }),
    })
  }

  pause(ms: number): Promise<void> {
    return pause(systemClock, ms)
  }
}
