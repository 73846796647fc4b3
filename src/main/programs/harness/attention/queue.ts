import type { Clock } from '#main/base/timing'
import type { AttentionItem, AttentionReason } from '#shared/programs/harness'

const ATTENTION_CAP = 200
/** Changes that come together reach the pages together. */
const ANNOUNCE_MS = 50
const TITLE_LENGTH = 120
const TEXT_LENGTH = 600

const WAITING_REASONS: readonly AttentionReason[] = ['waiting', 'permission', 'question']

export type AttentionInput = Omit<AttentionItem, 'id' | 'seen' | 'ts'> & { ts?: number }

const isWaiting = ({ reason }: Pick<AttentionItem, 'reason'>): boolean => WAITING_REASONS.includes(reason)

const waitingId = (kind: AttentionItem['kind'], refId: string) => `w-${kind}:${refId}`

export interface AttentionDeps {
  broadcast(items: AttentionItem[]): void
  /** `isNews`: nothing about the same pane or chat waited for the human before. */
  pushed(item: AttentionItem, isNews: boolean): void
  /** The pane or chat goes on: whatever it asked or told before needs nobody any more. */
  goesOn(kind: AttentionItem['kind'], refId: string): void
}

/** The one list of what waits for the human. It lives as long as the process. */
export class AttentionQueue {
  private readonly items = new Map<string, AttentionItem>()
  private notices = 0
  private announcing = false
  private deps?: AttentionDeps

  constructor(private readonly clock: Clock) {}

  /** From now on changes are announced. */
  initAttention(deps: AttentionDeps): void {
    this.deps = deps
  }

  attentionPush({ title, text, ts = this.clock.now(), ...input }: AttentionInput): AttentionItem {
    const { kind, refId } = input
    const waited = this.removeWaiting(kind, refId)
    const id = isWaiting(input) ? waitingId(kind, refId) : `n-${++this.notices}-${ts.toString(36)}`
    const item = {
      id,
      ...input,
      title: title.slice(0, TITLE_LENGTH),
      text: text.slice(0, TEXT_LENGTH),
      ts,
      seen: false,
    }
    this.items.set(id, item)
    this.trim()
    this.announce()
    this.deps?.pushed(item, !waited || !isWaiting(item))
    return item
  }

  /** Something about the pane or chat waits for the human. */
  attentionWaits(kind: AttentionItem['kind'], refId: string): AttentionItem | undefined {
    return this.items.get(waitingId(kind, refId))
  }

  /** The pane or chat goes on: it waits no more, and what it told before is no news. */
  attentionDropWaiting(kind: AttentionItem['kind'], refId: string): void {
    if (this.removeWaiting(kind, refId)) this.announce()
    const told = [...this.items.values()].filter((item) => item.kind === kind && item.refId === refId)
    this.attentionAck(told.map(({ id }) => id))
    this.deps?.goesOn(kind, refId)
  }

  attentionAck(ids: readonly string[] = [...this.items.keys()]): void {
    const unseen = ids.flatMap((id) => this.items.get(id) ?? []).filter(({ seen }) => !seen)
    for (const item of unseen) this.items.set(item.id, { ...item, seen: true })
    if (unseen.length > 0) this.announce()
  }

  attentionClear(): void {
    if (this.items.size === 0) return
    this.items.clear()
    this.announce()
  }

  /** The newest first. */
  attentionList(): AttentionItem[] {
    return [...this.items.values()].reverse().sort((a, b) => b.ts - a.ts)
  }

  private removeWaiting(kind: AttentionItem['kind'], refId: string): boolean {
    return this.items.delete(waitingId(kind, refId))
  }

  /** Only notices go, those already seen first: what waits for the human is never dropped for want of room. */
  private trim() {
    const surplus = this.items.size - ATTENTION_CAP
    if (surplus <= 0) return
    const notices = [...this.items.values()].filter((item) => !isWaiting(item))
    notices.sort((a, b) => Number(b.seen) - Number(a.seen) || a.ts - b.ts)
    for (const { id } of notices.slice(0, surplus)) this.items.delete(id)
  }

  private announce() {
    if (this.announcing || !this.deps) return
    this.announcing = true
    this.clock.after(ANNOUNCE_MS, () => {
      this.announcing = false
      this.deps?.broadcast(this.attentionList())
    })
  }
}
