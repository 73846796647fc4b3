import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import type { CommunityPass } from '#main/online/account'
import { createEvents, messageOf, objectOrEmpty, textOnly, textOrEmpty } from '#shared/base'
import type { RtFrame, RtStatus } from '#shared/online/community'
import { CommunityError } from '#shared/online/community'
import { ANSWER_MS, endIfDead, openSocket, parseFrame } from './socket.ts'

const BACKOFF = [1_000, 2_000, 5_000, 10_000, 30_000, 60_000]

/** More fits into no view. */
const LONGEST_REASON = 500
/** The service keeps this user out; asking again would not change that. */
const BANNED = 4003
const KEPT_OUT = 'Доступ к сообществу ограничен'

interface Waiter {
  resolve(data: unknown): void
  reject(error: CommunityError): void
  timer: NodeJS.Timeout
}

/** A message that the service has not confirmed yet. */
interface Unsent {
  frame: RtFrame
  /** The callers that sent the message, offline perhaps, and wait for its outcome. */
  waiting: Pick<Waiter, 'resolve' | 'reject'>[]
}

interface ClientEvents {
  status: [status: RtStatus]
  /** What the service says by itself. */
  frame: [frame: RtFrame]
}

/** The one connection to the community's service. */
export class RtClient {
  private current: RtStatus = { state: 'off' }
  private socket: WebSocket | undefined
  private readonly pending = new Map<string, Waiter>()
  /** By message id, in the order in which they were written. */
  private readonly outbox = new Map<string, Unsent>()
  /** The last message received in each chat. */
  private readonly cursors = new Map<string, number>()
  /** From where the last `sync` asked, until it is answered: a new message may come before those that were missed. */
  private missedSince: ReadonlyMap<string, number> | undefined
  private wanted = false
  private failures = 0
  /** Tells an attempt that waits for its pass whether a newer one has begun. */
  private attempt = 0
  private retry: NodeJS.Timeout | undefined
  private requests = 0
  private pass: CommunityPass | undefined
  private readonly events = createEvents<ClientEvents>('community')
  readonly on = this.events.on

  /** Where attachments are fetched from; empty before the first pass. */
  http = ''

  constructor(private readonly askForPass: () => Promise<CommunityPass | undefined>) {}

  get status(): RtStatus {
    return this.current
  }

  start(): void {
    if (this.wanted) return
    this.wanted = true
    void this.connect()
  }

  stop(): void {
    this.wanted = false
    this.hangUp('bye')
    this.setStatus({ state: 'off' })
  }

  /** Connects anew, with a new pass. */
  restart(): void {
    this.pass = undefined
    this.failures = 0
    this.hangUp('restart')
    void this.connect()
  }

  /** The user asks for it: the service may let him in again by now. */
  retryNow(): void {
    if (this.isKeptOut) this.wanted = true
    this.restart()
  }

  /** Another user has the account now: nothing of the last one may go out under the new name. */
  forgetUser(): void {
    this.refuseUnsent(new CommunityError('offline', 'Аккаунт изменился, сообщение не отправлено'))
    this.cursors.clear()
    this.missedSince = undefined
    // Whom the service kept out was the last user.
    this.retryNow()
  }

  /** A pass for an upload; another one than the service has `refused`. */
  async currentPass(refused?: CommunityPass): Promise<CommunityPass | undefined> {
    if (this.pass && this.pass !== refused && this.pass.expiresIn > 0) return this.pass
    const { attempt } = this
    const pass = await this.askForPass()
    // By now the connection may be that of another user.
    if (attempt === this.attempt) this.pass = pass
    return pass
  }

  /** Answers the `data` of the service's answer; rejects with a `CommunityError`. */
  async request(frame: RtFrame): Promise<unknown> {
    const message = frame.t === 'send' ? textOnly(frame.id) : undefined
    if (message === undefined) return this.ask(frame)
    if (this.isKeptOut) throw new CommunityError('forbidden', KEPT_OUT)
    const unsent: Unsent = { frame, waiting: this.outbox.get(message)?.waiting ?? [] }
    this.outbox.set(message, unsent)
    if (this.isOnline) return this.deliver(message, frame)
    return new Promise((resolve, reject) => unsent.waiting.push({ resolve, reject }))
  }

  private get isKeptOut(): boolean {
    return !this.wanted && this.current.state === 'offline'
  }

  private refuseUnsent(reason: CommunityError) {
    for (const { waiting } of this.outbox.values()) for (const { reject } of waiting) reject(reason)
    this.outbox.clear()
  }

  private get isOnline(): boolean {
    const { socket } = this
    return this.current.state === 'online' && socket !== undefined && socket.readyState === socket.OPEN
  }

  private setStatus(status: RtStatus) {
    this.current = status
    this.events.emit('status', status)
  }

  private hangUp(reason: string) {
    this.attempt++
    clearTimeout(this.retry)
    const { socket } = this
    this.socket = undefined
    this.failPending()
    if (!socket) return
    if (socket.readyState === socket.CONNECTING) socket.terminate()
    else socket.close(1000, reason)
  }

  private failPending() {
    for (const { reject, timer } of this.pending.values()) {
      clearTimeout(timer)
      reject(new CommunityError('offline', 'Нет связи с сервером'))
    }
    this.pending.clear()
  }

  private retryLater(reason?: string) {
    if (!this.wanted) return
    const retryInMs = BACKOFF[Math.min(this.failures, BACKOFF.length - 1)]!
    this.failures++
    this.setStatus({ state: 'offline', ...(reason && { reason }), retryInMs })
    clearTimeout(this.retry)
    this.retry = setTimeout(() => void this.connect(), retryInMs)
  }

  private async connect() {
    if (!this.wanted) return
    const attempt = ++this.attempt
    this.setStatus({ state: 'connecting' })
    let pass: CommunityPass | undefined
    try {
      pass = await this.askForPass()
    } catch (error) {
      if (attempt === this.attempt) this.retryLater(`Сервер аккаунтов недоступен: ${messageOf(error)}`)
      return
    }
    if (attempt !== this.attempt) return
    if (!pass) {
      this.setStatus({ state: 'signin', reason: 'Войдите в аккаунт YeltoCode, чтобы общаться и играть с людьми' })
      return
    }
    this.pass = pass
    this.http = pass.http
    try {
      const socket = await openSocket(pass.url)
      if (attempt === this.attempt) this.follow(socket, pass)
      else socket.terminate()
    } catch (error) {
      if (attempt === this.attempt) this.retryLater(messageOf(error))
    }
  }

  private follow(socket: WebSocket, { url, token }: CommunityPass) {
    this.socket = socket
    socket.on('open', () => {
      if (socket !== this.socket) return
      this.exchange({ t: 'auth', token, v: 1, client: 'desktop' }).then(
        () => socket === this.socket && this.onAuthenticated(url),
        // A service that keeps the socket open without letting us in would leave us connecting for ever.
        () => socket.terminate(),
      )
    })
    socket.on('message', (data) => {
      if (socket === this.socket) this.receive(String(data))
    })
    socket.on('close', (code) => {
      if (socket !== this.socket) return
      this.socket = undefined
      this.failPending()
      if (code === BANNED) {
        this.wanted = false
        this.refuseUnsent(new CommunityError('forbidden', KEPT_OUT))
        this.setStatus({ state: 'offline', reason: KEPT_OUT })
        return
      }
      this.pass = undefined
      this.retryLater(code === 1000 ? undefined : 'Связь с сервером потеряна')
    })
  }

  private onAuthenticated(server: string) {
    this.failures = 0
    this.setStatus({ state: 'online', server })
    const ignored = () => {}
    if (this.cursors.size > 0) {
      const since = new Map([...this.cursors, ...(this.missedSince ?? [])])
      this.missedSince = since
      const synced = () => {
        if (this.missedSince === since) this.missedSince = undefined
      }
      this.exchange({ t: 'sync', cursors: Object.fromEntries(since) }).then(synced, ignored)
    }
    for (const [id, { frame }] of this.outbox) this.deliver(id, frame).catch(ignored)
  }

  private receive(text: string) {
    const frame = parseFrame(text)
    if (!frame) return
    if (frame.t === 'ok' || (frame.t === 'err' && frame.rid !== undefined)) {
      const rid = textOrEmpty(frame.rid)
      const waiter = this.pending.get(rid)
      if (!waiter) return
      this.pending.delete(rid)
      clearTimeout(waiter.timer)
      if (frame.t === 'ok') waiter.resolve(frame.data)
      else waiter.reject(errorOf(frame))
      return
    }
    this.noteCursors(frame)
    this.events.emit('frame', frame as RtFrame)
  }

  private noteCursors({ t, chats, chat, msg }: Record<string, unknown>) {
    const seen = (record: unknown) => {
      const { id, seq } = objectOrEmpty(record)
      if (typeof id === 'string' && Number.isFinite(seq) && !this.cursors.has(id)) this.cursors.set(id, Number(seq))
    }
    if (t === 'welcome' && Array.isArray(chats)) chats.forEach(seen)
    else if (t === 'chat') seen(chat)
    else if (t === 'msg') {
      const { chat: id, seq } = objectOrEmpty(msg)
      if (typeof id !== 'string' || !Number.isFinite(seq)) return
      this.cursors.set(id, Math.max(this.cursors.get(id) ?? 0, Number(seq)))
    }
  }

  private async ask(frame: RtFrame) {
    if (!this.isOnline) throw new CommunityError('offline', 'Нет связи с сервером сообщества')
    return this.exchange(frame)
  }

  /** Sends a message of the outbox. What stays there goes out again after the next sign-in, with the same id. */
  private async deliver(id: string, frame: RtFrame) {
    const settle = (how: (waiter: Pick<Waiter, 'resolve' | 'reject'>) => void) => {
      const unsent = this.outbox.get(id)
      // Written anew meanwhile: the answer is that of the older text.
      if (unsent?.frame !== frame) return
      this.outbox.delete(id)
      unsent.waiting.forEach(how)
    }
    try {
      const data = await this.exchange(frame)
      settle(({ resolve }) => resolve(data))
      return data
    } catch (error) {
      const refused = error as CommunityError
      if (refused.code !== 'offline' && refused.code !== 'timeout') settle(({ reject }) => reject(refused))
      throw refused
    }
  }

  private exchange(frame: RtFrame): Promise<unknown> {
    const rid = `${(++this.requests).toString(36)}-${randomUUID().slice(0, 8)}`
    const { socket } = this
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.pending.delete(rid)
        reject(new CommunityError('timeout', 'Сервер не ответил'))
        if (socket && socket === this.socket) endIfDead(socket)
      }, ANSWER_MS)
      this.pending.set(rid, { resolve, reject, timer })
      socket?.send(JSON.stringify({ ...frame, rid }))
    })
  }
}

function errorOf({ code, message, retryAfterMs }: Record<string, unknown>): CommunityError {
  const wait = Number.isFinite(retryAfterMs) ? Number(retryAfterMs) : undefined
  return new CommunityError(
    textOnly(code) ?? 'internal',
    textOnly(message)?.slice(0, LONGEST_REASON) ?? 'Сервер отказал',
    wait,
  )
}
