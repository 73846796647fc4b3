// @vitest-environment happy-dom
import type { SyntheticEvent } from 'react'
import { describe, expect, test, vi } from 'vitest'
import type { Pane } from '#shared/window/state'
import { type BubbleRule, bubble } from './bubble.ts'
import { createTerminalPool, type PaneSlotProps } from './pool.ts'

const PANE: Pane = { id: 'p', title: '', agent: 'shell' }
const PROPS: PaneSlotProps = { pane: PANE, cwd: '/', workspaceId: 'w', active: false, visible: true }

function setUp() {
  const deferred: (() => void)[] = []
  const park = document.createElement('div')
  const pool = createTerminalPool({
    createHost: () => document.createElement('div'),
    place: (host, slot) => slot.append(host),
    park: (host) => park.append(host),
    drop: (host) => host.remove(),
    defer: (step) => void deferred.push(step),
  })
  const heard = vi.fn()
  pool.subscribe(heard)
  const claim = (element: HTMLElement, priority = 0) => pool.claim('p', element, priority, PROPS, () => {})
  const place = () => pool.items()[0]?.host.parentElement
  const runDeferred = () => {
    for (const step of deferred.splice(0)) step()
  }
  return { pool, park, heard, claim, place, runDeferred }
}

const div = () => document.createElement('div')

test('the terminal goes to the highest claim, of equal ones to the latest, and back', () => {
  const { pool, claim, place } = setUp()
  const [frame, window, other] = [div(), div(), div()]
  claim(frame)
  const windowSlot = claim(window, 1)
  const otherSlot = claim(other)
  expect(place()).toBe(window)
  pool.release(windowSlot)
  expect(place()).toBe(other)
  pool.release(otherSlot)
  expect(place()).toBe(frame)
})

test('a terminal survives a change of layout and goes only after its last release', () => {
  const { pool, claim, park, place, runDeferred } = setUp()
  const first = claim(div())
  const host = pool.items()[0]?.host
  pool.release(first)
  expect(place()).toBe(park)
  const second = claim(div())
  runDeferred()
  expect(pool.items()[0]?.host).toBe(host)
  pool.release(second)
  pool.release(claim(div()))
  runDeferred()
  expect(pool.items()).toEqual([])
  expect(host?.isConnected).toBe(false)
})

test('only a real change of the owner is told', () => {
  const { pool, claim, heard } = setUp()
  const low = claim(div())
  const high = claim(div(), 1)
  heard.mockClear()
  const onFocus = () => {}
  pool.update(high, { ...PROPS }, onFocus)
  pool.update(low, { ...PROPS, active: true }, onFocus)
  pool.update(99, { ...PROPS, active: true }, onFocus)
  pool.release(99)
  expect(heard).not.toHaveBeenCalled()
  expect(pool.owner('p')?.onFocus).toBe(onFocus)
  pool.update(high, { ...PROPS, active: true }, onFocus)
  expect(heard).toHaveBeenCalledOnce()
})

describe('events of a pooled terminal', () => {
  const outer = div()
  outer.className = 'outer'
  const inner = div()
  inner.className = 'inner'
  const slot = div()
  outer.append(inner)
  inner.append(slot)

  const run = (name: 'onDrop' | 'onDropCapture', stopAt?: string) => {
    const seen: string[] = []
    let stopped = false
    const event = {
      isPropagationStopped: () => stopped,
      stopPropagation() {
        // Fails unless called on the event itself.
        if (this === event) stopped = true
      },
    } as unknown as SyntheticEvent
    const rule = (closest: string): BubbleRule => ({
      closest,
      handlers: {
        [name](given: SyntheticEvent) {
          seen.push(given.currentTarget.className)
          if (closest === stopAt) given.stopPropagation()
        },
      },
    })
    bubble([rule('.inner'), rule('.absent'), rule('.outer')], slot, name, event)
    return seen
  }

  test('reach the elements around its place from the inside out, captured ones the other way', () => {
    expect(run('onDrop')).toEqual(['inner', 'outer'])
    expect(run('onDropCapture')).toEqual(['outer', 'inner'])
    expect(run('onDrop', '.inner')).toEqual(['inner'])
  })
})
