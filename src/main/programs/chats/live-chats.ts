import { plural, settledWithin } from '#shared/base'
import { isShell, markedComputing, platform, type RunningProcess } from '#shared/platform'
import type { EngineOptions } from '#shared/programs/chats'
import type { ChatSettings } from './deps.ts'
import type { ChatEngine, EngineTurn, KillReason } from './engine.ts'
import { shortText } from './meta.ts'

const EVICT_TICK_MS = 60_000
const MINUTE_MS = 60_000
/** For programs that did not leave in their time and were killed. */
const FORCED_EXIT_MS = 300
/** A command's start tells which one it is. */
const JOB_NAME_LENGTH = 60

/** Commands that only follow files, logs or containers, and may do so for ever. A new start of them loses nothing. */
const WATCHER = new RegExp(
  [
    String.raw`\s(?:--watch(?:=true|-all|All)?|watch)(?:\s|$)`,
    String.raw`\btsc\s(?:.*\s)?-w(?:\s|$)`,
    String.raw`\bnodemon\b`,
    String.raw`^(?:\S*/)?tail\s(?:.*\s)?(?:-\w*[fF]|--follow)\b`,
    String.raw`^(?:\S*/)?docker(?:-compose)?\s(?:.*\s)?(?:up|logs\s(?:.*\s)?(?:-f|--follow))(?:\s|$)`,
  ].join('|'),
)

/** In the environment of the chat's program, and so of all that its agent starts. */
export const markOf = (chatId: string) => `YELTO_CHAT_ID=${chatId}`

/** One of the limited places in which a chat's program runs. */
export interface LiveChat {
  engine?: ChatEngine
  /** Ends the agent's session of tools. */
  release?(): void
  /** A turn is on its way in. Its program may be neither alive nor busy yet. */
  isReserved: boolean
  /** The one that is on its way to the program. */
  turn?: EngineTurn
  /** The program runs with other options than the chat shows, perhaps with wider rights. */
  isBehind?: boolean
  /** The program only lacks what the user has added since its start, such as a server of tools. */
  lacksAdded?: boolean
  /** Whether the user has changed since what the program reads only as it starts. That waits for a training, too. */
  hasOtherSetup?(): Promise<boolean>
  /** What the agent has left at work, such as a training. The program stays for it, and what is new has to wait. */
  waitsFor?: string
  /** With the program before has ended what its agent had left running, and the agent does not know that yet. */
  endedWork?: boolean
  /** Whether the program would start with something else by now that it doesn't hear of while it runs. */
  isOutdated?(): Promise<boolean>
  /** What the user is told of that, where something is left out. */
  leftOut?: string
  optionChanges?: Promise<unknown>
}

const isInUse = ({ engine, isReserved }: LiveChat) => Boolean(isReserved || engine?.alive || engine?.busy)

/** An agent that waits for the user does nothing, and may do so all night: others take its place meanwhile. */
const holdsPlace = (place: LiveChat) => isInUse(place) && !place.engine?.pendingRequests.length

/** Something would end with the program that is more than its rest. */
const leavesWork = async (engine?: ChatEngine) =>
  engine?.goesOnLater || Boolean((await engine?.backgroundWork?.())?.length)

/**
 * How many commands of the chat's agent are servers or watchers, which it can start again. Where nobody can tell, all are. What
 * the agent has sent away by "nohup" is none of its commands any more.
 */
async function countServers(chatId: string): Promise<number> {
  const programs = (await platform.markedPrograms?.([markOf(chatId)]).catch(() => [])) ?? []
  const listening = await platform.listening?.(programs.map(({ pid }) => pid))
  const agent = programs.find(({ ppid }) => ppid === process.pid)
  if (!agent || !listening) return Number.POSITIVE_INFINITY
  const watches = async ({ pid, name }: RunningProcess) =>
    !isShell(name) && WATCHER.test(await platform.processCommandLine(pid))
  const areWatchers = await Promise.all(programs.map(watches))
  const byPid = new Map(programs.map((program) => [program.pid, program]))
  /** The process that the agent has started for it. The agent's own program has its servers of tools in its group. */
  function commandOf(program: RunningProcess): number | undefined {
    const parent = byPid.get(program.ppid)
    if (!parent || program.group === agent?.group) return undefined
    return parent.group === agent?.group ? program.pid : commandOf(parent)
  }
  const servers = programs.filter(({ pid }, at) => listening.includes(pid) || areWatchers[at])
  return new Set(servers.flatMap((server) => commandOf(server) ?? [])).size
}

/** The programs of all chats: not more than the user allows, and none that has long been idle. */
export class LiveChats {
  private readonly places = new Map<string, LiveChat>()
  /** Ended, but perhaps still writing their sessions. */
  private readonly leaving = new Map<ChatEngine, string>()
  private evictTimer?: NodeJS.Timeout

  constructor(
    private readonly settings: () => ChatSettings,
    private readonly onSleep: (chatId: string) => void,
    private readonly onEnd: (chatId: string) => void,
    /** What the chat's agent has left running in its program goes on until it ends, also when the program rests. */
    private readonly keepsWork: (chatId: string) => Promise<boolean>,
  ) {}

  engineOf(chatId: string): ChatEngine | undefined {
    return this.places.get(chatId)?.engine
  }

  /** Some program may still have something to say in the chat. */
  mayEmit(chatId: string): boolean {
    return Boolean(this.engineOf(chatId)) || this.leavingOf(chatId).length > 0
  }

  isCurrent(chatId: string, place: LiveChat): boolean {
    return this.places.get(chatId) === place
  }

  /** The chat's place with its program, when that can take the next turn; else an empty one. Throws when all are busy. */
  async reserve(chatId: string): Promise<LiveChat> {
    await this.places.get(chatId)?.optionChanges
    const held = this.places.get(chatId)
    if (held?.engine && (held.engine.busy || (held.engine.alive && !held.isBehind))) {
      held.isReserved = true
      return held
    }
    const endedWork = held?.isBehind && (await leavesWork(held.engine))
    this.drop(chatId, held?.isBehind ? 'options' : 'idle')
    this.makeRoom()
    const place: LiveChat = { isReserved: true, endedWork }
    this.places.set(chatId, place)
    this.evictTimer ??= setInterval(() => this.evictIdle(), EVICT_TICK_MS).unref()
    return place
  }

  hasPlaceFor(chatId: string): boolean {
    return (
      Boolean(this.engineOf(chatId)?.alive) || this.held() - this.resting().length < this.settings().chatMaxConcurrent
    )
  }

  async setOptions(chatId: string, options: EngineOptions): Promise<void> {
    const place = this.places.get(chatId)
    if (!place?.engine) return
    const change = place.engine.setOptions(options).catch((error) => {
      place.isBehind = true
      console.error('[chat] setOptions:', error)
    })
    place.optionChanges = Promise.all([place.optionChanges, change])
    await change
  }

  /**
   * The programs of these chats finish their turns, and new ones take the next turns. Where something was only `added`, a
   * training that would end with the program comes first.
   */
  outdate(concerns: (chatId: string) => boolean, added = false): void {
    for (const [chatId, place] of this.places) {
      if (!concerns(chatId)) continue
      // One that is still being prepared is planned anew.
      if (added && place.engine) place.lacksAdded = true
      else place.isBehind = true
    }
  }

  /** The next turn gets another program in the place of the chat's present one. */
  async isBehind(chatId: string): Promise<boolean> {
    await this.places.get(chatId)?.optionChanges
    const place = this.places.get(chatId)
    if (!place) return false
    if (!place.isBehind && (await place.isOutdated?.())) place.isBehind = true
    const lacksSome = place.lacksAdded || place.engine?.endsWorkNext?.() || (await place.hasOtherSetup?.())
    place.waitsFor = lacksSome && !place.isBehind ? await this.leftWork(chatId) : undefined
    if (lacksSome && !place.waitsFor) place.isBehind = true
    return place.isBehind ?? false
  }

  /** Whether something would end with the chat's program that is more than its rest. */
  async leavesWork(chatId: string): Promise<boolean> {
    return Boolean(await leavesWork(this.engineOf(chatId)))
  }

  /**
   * The names of what would end with the program, when some of it can't be made good by a new start, as that of a server can: a
   * training, a helper, or a command that waits for others, such as a download.
   */
  async leftWork(chatId: string): Promise<string | undefined> {
    const engine = this.engineOf(chatId)
    const computing = await this.leftComputing(chatId)
    if (computing || !engine?.alive) return computing?.name
    const jobs = (await engine.backgroundWork?.()) ?? []
    if (jobs.length === 0 || (!engine.awaitsHelpers && jobs.length <= (await countServers(chatId)))) return undefined
    return jobs.map((job) => `«${shortText(job, JOB_NAME_LENGTH)}»`).join(', ')
  }

  /** The first of that which computes. */
  async leftComputing(chatId: string): Promise<RunningProcess | undefined> {
    const engine = this.engineOf(chatId)
    if (!engine?.alive || !(await leavesWork(engine))) return undefined
    // The agent may have gone to another folder for it. Where nobody can tell, the program ends.
    const programs = await markedComputing('/', [markOf(chatId)]).catch(() => [])
    return programs[0]
  }

  /** Ends the chat's program, and a start that is being prepared. */
  drop(chatId: string, reason: KillReason): void {
    const { engine, release } = this.places.get(chatId) ?? {}
    if (this.places.delete(chatId)) this.onEnd(chatId)
    if (this.places.size === 0) {
      clearInterval(this.evictTimer)
      this.evictTimer = undefined
    }
    if (!engine) return
    this.leaving.set(engine, chatId)
    engine.kill(reason)
    release?.()
    // A program that will not go stays on the list, and is killed once more at the end.
    this.exitOf(engine).catch(() => {})
  }

  /** Rejects when a program that was ended is still there after a long wait. */
  async exited(chatId: string): Promise<void> {
    await Promise.all(this.leavingOf(chatId).map((engine) => this.exitOf(engine)))
  }

  async endAll(graceMs: number): Promise<void> {
    for (const chatId of [...this.places.keys()]) this.drop(chatId, 'shutdown')
    if (graceMs <= 0) return
    const allGone = () => Promise.allSettled([...this.leaving.keys()].map((engine) => this.exitOf(engine)))
    await settledWithin(allGone(), graceMs)
    for (const engine of this.leaving.keys()) engine.kill('stop')
    await settledWithin(allGone(), FORCED_EXIT_MS)
  }

  private leavingOf(chatId: string): ChatEngine[] {
    return [...this.leaving].filter(([, id]) => id === chatId).map(([engine]) => engine)
  }

  private async exitOf(engine: ChatEngine) {
    await engine.waitForExit()
    this.leaving.delete(engine)
  }

  /** Programs without a turn that ask for nothing either, the one that has rested longest first. */
  private resting() {
    return [...this.places]
      .flatMap(([chatId, { engine, isReserved }]) =>
        engine?.alive && !engine.busy && !engine.isOnItsOwn && !engine.pendingRequests.length && !isReserved
          ? { chatId, since: engine.lastActivity }
          : [],
      )
      .sort((a, b) => a.since - b.since)
  }

  /** More than there are when answered agents go on, whose places others have taken. */
  private held(): number {
    return [...this.places.values()].filter(holdsPlace).length
  }

  private makeRoom() {
    const limit = this.settings().chatMaxConcurrent
    const resting = this.resting()
    const surplus = this.held() + 1 - limit
    if (surplus > resting.length) {
      const chats = plural(limit, 'чат работает', 'чата работают', 'чатов работают')
      throw new Error(`уже ${limit} ${chats} одновременно — дождитесь или остановите один`)
    }
    for (const { chatId } of resting.slice(0, Math.max(surplus, 0))) void this.sleepWithoutLoss(chatId)
  }

  private evictIdle() {
    for (const [chatId, place] of this.places) if (!isInUse(place)) this.drop(chatId, 'idle')
    const idleMs = this.settings().chatIdleEvictMin * MINUTE_MS
    if (idleMs <= 0) return
    for (const { chatId, since } of this.resting()) {
      if (Date.now() - since > idleMs) void this.sleepWithoutLoss(chatId)
    }
  }

  private async sleepWithoutLoss(chatId: string) {
    const engine = this.engineOf(chatId)
    if ((await leavesWork(engine)) && (await this.keepsWork(chatId))) return
    // A turn may have begun meanwhile.
    const rests = this.resting().some((other) => other.chatId === chatId)
    if (rests && this.engineOf(chatId) === engine) this.sleep(chatId)
  }

  /** The user hears nothing of it: the next turn wakes the agent. */
  private sleep(chatId: string) {
    this.drop(chatId, 'idle')
    this.onSleep(chatId)
  }
}
