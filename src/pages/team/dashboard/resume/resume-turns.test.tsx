// @vitest-environment happy-dom

import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { ResumeStrip, ResumeTurns } from './resume-turns.tsx'
import { fmtWhen } from './when.ts'

const panes = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, i) => ({ id: `p${from + i}`, agent: 'claude', title: `Панель ${from + i}` }))

async function show(offered: number, View = ResumeTurns) {
  const workspaces = [
    { id: 'w1', name: 'Проект', panes: panes(0, 7) },
    { id: 'w2', name: 'Старый', archived: true, panes: panes(7, 9) },
  ] as unknown as Workspace[]
  useStore.setState({ workspaces })
  const turnResume = vi.fn(async (paneIds: string[]) => Math.min(paneIds.length, 4))
  const turnOffers = async () =>
    Array.from({ length: offered }, (_, i) => ({ paneId: `p${i}`, agent: 'claude' as const, at: 1000 + i }))
  fakeBridge({ turnOffers, turnResume })
  const place = await renderPage(<View />)
  return { place, turnResume }
}

test('every interrupted pane of an open workspace is offered, six are shown, all are continued', async () => {
  const { place, turnResume } = await show(9)
  expect(place.querySelector('h2')?.textContent).toBe('Когда приложение закрылось, агенты работали в 7 панелях')
  expect(place.querySelectorAll('.resume-panes button')).toHaveLength(6)
  expect(place.querySelector('.resume-panes')?.textContent).toMatch(/\+1$/)
  const all = [...place.querySelectorAll('button')].find(({ textContent }) => textContent === 'Продолжить все')
  await act(async () => all?.click())
  expect(turnResume).toHaveBeenCalledWith(['p0', 'p1', 'p2', 'p3', 'p4', 'p5', 'p6'])
  expect(document.querySelector('[role=alertdialog]')?.textContent).toContain(
    'Не удалось продолжить работу в 3 панелях',
  )
  await press('Закрыть')
})

test('who works in a workspace is asked there', async () => {
  const { place, turnResume } = await show(1, ResumeStrip)
  expect(place.textContent).toContain('агенты работали в 1 панели')
  await press('Продолжить')
  expect(turnResume).toHaveBeenCalledWith(['p0'])
  expect(document.querySelector('[role=alertdialog]')).toBeNull()
})

test.each([ResumeTurns, ResumeStrip])('nothing is asked when nothing was interrupted', async (View) => {
  expect((await show(0, View)).place.childElementCount).toBe(0)
})

test('the time is told as people do', () => {
  const now = new Date(2026, 11, 26, 12).getTime()
  expect(fmtWhen(new Date(2026, 11, 26, 9, 5).getTime(), now)).toBe('сегодня в 09:05')
  expect(fmtWhen(new Date(2026, 11, 25, 23, 50).getTime(), now)).toBe('вчера в 23:50')
  expect(fmtWhen(new Date(2026, 11, 24, 8, 0).getTime(), now)).toMatch(/^24 дек\.? в 08:00$/)
})
