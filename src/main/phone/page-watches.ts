import type { AppPage } from '#desktop'
import type { PhoneInputEvent } from '#shared/phone'
import type { PhoneManager } from './manager/index.ts'

type Touch = PhoneInputEvent & { t: 'touch' }

/** What one document of a page holds. */
interface Holding {
  watches: number
  /** By the key that the page chose; the newest message for a key counts. */
  streams: Map<string, { end?(): void }>
  /** Fingers that the human still holds down, by phone. */
  touches: Map<string, Touch>
}

/**
 * Keeps what pages hold of the phones: watches, live pictures and pressed fingers. A page that closes, crashes or loads
 * anew can't let go of them, so they are taken back then.
 */
export function createPageWatches(phones: () => Promise<PhoneManager>) {
  const holdings = new Map<AppPage, Holding>()
  const followed = new WeakSet<AppPage>()

  function release(page: AppPage) {
    const holding = holdings.get(page)
    holdings.delete(page)
    if (!holding) return
    for (const { end } of holding.streams.values()) end?.()
    holding.streams.clear()
    void phones().then((manager) => {
      for (const [id, touch] of holding.touches) manager.input(id, { ...touch, action: 'up' })
      for (let watch = 0; watch < holding.watches; watch++) manager.watch(false)
    })
  }

  function holdingOf(page: AppPage): Holding {
    if (!followed.has(page)) {
      followed.add(page)
      page.on('destroyed', () => release(page))
      page.on('gone', () => release(page))
      page.on('navigated', ({ sameDocument }) => sameDocument || release(page))
    }
    const holding = holdings.get(page) ?? { watches: 0, streams: new Map(), touches: new Map() }
    holdings.set(page, holding)
    return holding
  }

  return {
    async watch(page: AppPage, on: boolean) {
      const holding = holdingOf(page)
      if (!on && holding.watches === 0) return
      holding.watches += on ? 1 : -1
      const manager = await phones()
      manager.watch(on)
    },

    async subscribe(page: AppPage, key: string, id: string, on: boolean) {
      const { streams } = holdingOf(page)
      streams.get(key)?.end?.()
      streams.delete(key)
      if (!on) return
      const stream: { end?(): void } = {}
      streams.set(key, stream)
      const manager = await phones()
      if (streams.get(key) !== stream) return
      stream.end = manager.subscribe(id, (frame) => page.send('phone:frame', [key, frame]))
    },

    async input(page: AppPage, id: string, event: PhoneInputEvent) {
      if (event.t === 'touch') {
        const { touches } = holdingOf(page)
        if (event.action === 'up') touches.delete(id)
        else touches.set(id, event)
      }
      const manager = await phones()
      manager.input(id, event)
    },
  }
}
