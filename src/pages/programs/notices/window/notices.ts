import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import type { FinishNotice } from '#shared/programs/notices'

const MAX_CARDS = 4
const TTL_MS = 12_000

interface NoticeStore {
  /** Oldest first. */
  cards: readonly FinishNotice[]
  /** The card that shows its whole text and takes a reply. */
  expandedId: string | undefined
  reply: string
  add(notice: FinishNotice): void
  remove(id: string): void
  /** Nobody needs the card any more, unless a reply is being typed in it. */
  drop(id: string): void
  /** Opens a card, or closes the open one. */
  expand(id: string | undefined): void
  setReply(text: string): void
  /** Takes away what was seen for long enough. */
  expire(now: number): void
}

/** The pane or chat that the card tells of: it has one card. A forced one tells of what the user has just done, and stays. */
const placeOf = ({ id, paneId, target, force }: FinishNotice) => (force ? id : target?.id || paneId || id)

/** The newest cards and the open one; the others come up as these go. */
export function cardsInSight({
  cards,
  expandedId,
}: Pick<NoticeStore, 'cards' | 'expandedId'>): readonly FinishNotice[] {
  const surplus = cards.filter(({ id }) => id !== expandedId).slice(0, Math.max(0, cards.length - MAX_CARDS))
  return cards.filter((card) => !surplus.includes(card))
}

export const canReply = (): boolean => knows('notifyReply') && knows('notifyInteractive')

/** Asks for the keyboard, which the window has only while a card is open. */
export const setInteractive = (on: boolean): void => yelto.notifyInteractive(on)

export const useNotices = create<NoticeStore>()((set, get) => {
  /** What was begun in a card, by its place: the user may look at the terminal first, or at another card. */
  const begun = new Map<string, string>()
  /** An open card that is gone takes the keyboard along. */
  const show = (cards: readonly FinishNotice[], open: string | undefined) => {
    const before = get()
    const next = cards.find(({ id }) => id === open)
    if (next?.id === before.expandedId) {
      set({ cards })
      return
    }
    const last = before.cards.find(({ id }) => id === before.expandedId)
    if (last && before.reply) begun.set(placeOf(last), before.reply)
    else if (last) begun.delete(placeOf(last))
    set({ cards, expandedId: next?.id, reply: (next && begun.get(placeOf(next))) ?? '' })
    setInteractive(next !== undefined)
  }
  /** News takes no half-typed reply away, whosever they are: the rest of it would be typed into another window. */
  const answered = () => (get().reply.trim() ? get().expandedId : undefined)
  const besides = (notice: FinishNotice) =>
    get().cards.filter((card) => card.id === answered() || placeOf(card) !== placeOf(notice))
  return {
    cards: [],
    expandedId: undefined,
    reply: '',
    add(notice) {
      const stack = [...besides(notice), notice]
      const oldest = stack.find((card) => card.id !== answered() && !card.sticky && card !== notice)
      show(stack.length > MAX_CARDS ? stack.filter((card) => card !== oldest) : stack, get().expandedId)
    },
    drop(id) {
      const card = get().cards.find((each) => each.id === id)
      if (card) show(besides(card), get().expandedId)
    },
    remove(id) {
      const others = get().cards.filter((card) => card.id !== id)
      show(others, get().expandedId)
    },
    expand: (id) => show(get().cards, id),
    setReply: (reply) => set({ reply }),
    expire(now) {
      const { cards, expandedId } = get()
      const left = cards.filter(({ id, sticky, ts }) => sticky || id === expandedId || now - ts < TTL_MS)
      if (left.length < cards.length) show(left, expandedId)
    },
  }
})
