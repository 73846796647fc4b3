// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import { useSettingsStore } from '#pages/model/settings'
import type { LimitItem, PooledAccount } from '#shared/programs/limits'
import { defaults } from '#shared/programs/settings'
import { fmtReset, fmtResetShort } from '../reset-text.ts'
import { useLimitsStore } from '../store.ts'
import { LimitGauges } from './limit-gauges.tsx'
import { isLimitLow, limitColor, staleNote, valueText } from './look.ts'

const NOW = Date.parse('2026-05-01T12:00:00Z')
const MINUTE = 60_000

const item = (more: Partial<LimitItem> = {}): LimitItem => ({
  provider: 'claude',
  kind: 'session',
  group: 'g',
  label: '5ч',
  percent: 30,
  severity: 'normal',
  resetsAt: NOW + 90 * MINUTE,
  isActive: true,
  fetchedAt: NOW,
  ...more,
})

test.each([
  [-1, 'сброс вот-вот', 'вот-вот'],
  [20 / 60, 'сброс через 0м', '0м'],
  [90, 'сброс через 1ч 30м', '1:30'],
  [24 * 60 - 0.2, 'сброс через 1д 0ч', '1д 0ч'],
  [25 * 60, 'сброс через 1д 1ч', '1д 1ч'],
])('a reset in %s minutes', (minutes, long, short) => {
  const at = NOW + minutes * MINUTE
  expect([fmtReset(at, NOW), fmtResetShort(at, NOW), fmtReset(0, NOW)]).toEqual([long, short, ''])
})

test.each([
  { name: 'plenty left', more: {}, look: ['ok', false, '70%', ''] },
  { name: 'little left', more: { percent: 91, severity: 'warning' }, look: ['warn', true, '9%', ''] },
  { name: 'almost nothing left', more: { percent: 96 }, look: ['bad', true, '4%', ''] },
  { name: 'stopped by the vendor', more: { severity: 'blocked' }, look: ['bad', true, '70%', ''] },
  {
    name: 'not renewed',
    more: { percent: 99, fetchedAt: NOW - 16 * MINUTE },
    look: ['stale', false, '1%', '\nданные 16 мин назад, обновить не удалось'],
  },
  {
    name: 'not renewed for long',
    more: { fetchedAt: NOW - 150 * MINUTE },
    look: ['stale', false, '70%', '\nданные 3 ч назад, обновить не удалось'],
  },
])('the look of a gauge: $name', ({ more, look }) => {
  const shown = item(more)
  const color = limitColor(shown, NOW).replace(/.*-|\)/g, '')
  expect([color, isLimitLow(shown, NOW), valueText(shown), staleNote(shown, NOW)]).toEqual(look)
})

beforeEach(() => {
  useSettingsStore.setState({ settings: defaults })
  useLimitsStore.setState({ now: NOW, snap: { ok: true, updatedAt: NOW, limits: [] } })
})
afterEach(() => void vi.unstubAllGlobals())

test('the details of a pooled limit name the account that is missing', async () => {
  const account = (id: string, label: string, more: Partial<PooledAccount>): PooledAccount => ({
    id,
    label,
    resetsAt: 0,
    fetchedAt: NOW,
    status: 'ok',
    ...more,
  })
  const accounts = [
    account('primary', 'Основной ПК', { percent: 30, email: 'a@b.c' }),
    account('laptop', 'Ноутбук', { percent: 60, status: 'unavailable' }),
  ]
  const pooled = item({ capacity: 200, percent: 65, partial: true, severity: 'unknown', accounts })
  useLimitsStore.setState({ snap: { ok: true, updatedAt: NOW, limits: [pooled] } })
  await renderPage(<LimitGauges />)
  const gauge = screen.getByLabelText('Claude — Сессия (5 часов): ≥70 из 200%')
  expect(gauge.textContent).toContain('≥70%/200')
  await act(async () => void fireEvent.focus(gauge))
  const details = screen.getByRole('tooltip').textContent
  expect(details).toContain('≥70 / 200%')
  expect(details).toContain('Основной ПК70% / 100%a@b.cОкно ещё не началось')
  expect(details).toContain('НоутбукНет данныхНе удалось обновить — в сумму не включён')
})

test.each([
  { name: 'nothing hidden', settings: {}, gauges: 3 },
  { name: 'a program hidden', settings: { limitsHidden: ['claude:*'] }, gauges: 1 },
  { name: 'one window hidden', settings: { limitsHidden: ['claude:session', 'claude:gone'] }, gauges: 2 },
  { name: 'no gauges wanted', settings: { limitsShow: false }, gauges: 0 },
])('the user chooses the gauges: $name', async ({ settings, gauges }) => {
  useSettingsStore.setState({ settings: { ...defaults, ...settings } })
  const limits = [item(), item({ kind: 'weekly_all', label: 'Неделя' }), item({ provider: 'codex' })]
  useLimitsStore.setState({ snap: { ok: true, updatedAt: NOW, limits } })
  await renderPage(<LimitGauges />)
  expect(screen.queryAllByRole('img')).toHaveLength(gauges)
})
