import { expect, test, vi } from 'vitest'
import { createMemoryDesktop } from '#desktop'
import type { CdpDriver, RawPick } from '#main/browser/automation'
import { createEvents } from '#shared/base'
import { type BrowserPaneRecord, makePane, makeTab } from '../records.ts'
import { createPicks } from './picks.ts'

test('pointing at an element ends with the tab, also while the page is still getting ready for it', async () => {
  let getReady = () => {}
  const startPick = () =>
    new Promise<void>((resolve) => {
      getReady = resolve
    })
  const driver = { pickMode: true, startPick, stopPick: vi.fn(async () => {}) }
  const owner = createMemoryDesktop().windows.create({ title: '', width: 800, height: 600, backgroundColor: '' })
  const pane = Object.assign(makePane('p', 'main', true), { owner, tabs: [makeTab('https://a.example/')] })
  const tabs = createEvents<{ activated: [pane: BrowserPaneRecord] }>('tabs')
  const picks = createPicks({
    reports: { broadcast() {} },
    tabs,
    driverOf: () => driver as unknown as CdpDriver,
    announcePick() {},
  })

  const started = picks.startPick(pane)
  picks.onPickMode(pane, true)
  tabs.emit('activated', pane)
  getReady()
  expect([await started, pane.picking]).toEqual([false, false])
  expect(driver.stopPick).toHaveBeenCalledOnce()
})

test('elements of two browser panes have different numbers, so that an agent never presses its own for the one meant', () => {
  const picks = createPicks({
    reports: { broadcast() {} },
    tabs: createEvents('tabs'),
    driverOf: () => expect.fail(),
    announcePick() {},
  })
  const raw = { tag: 'button', ancestors: [], attrs: {}, styles: {}, rect: {} } as unknown as RawPick
  const [shared, beside] = ['shared', 'beside'].map((id) => makePane(id, 'main', true))
  picks.onPicked(shared!, 't1', raw)
  picks.onPicked(beside!, 't2', raw)
  const [meant] = beside!.picks
  expect([picks.refOf(beside!, meant!.pick.id, 't2')?.id, picks.refOf(shared!, meant!.pick.id, 't1')]).toEqual([
    meant!.pick.id,
    undefined,
  ])
})
