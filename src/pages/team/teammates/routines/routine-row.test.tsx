// @vitest-environment happy-dom

import { act, screen, within } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { fill, press, renderPage } from '#pages/kit/ui/testing'
import { useChatMetas } from '#pages/model/chats'
import { agentChat } from '#pages/model/teammates/testing'
import type { Routine, RoutineRun } from '#shared/team/teammates'
import { RoutineEditor } from './routine-editor.tsx'
import { RoutineRow } from './routine-row.tsx'
import { useRoutines } from './store.ts'

const run = (id: string, status: RoutineRun['status'], more: Partial<RoutineRun> = {}): RoutineRun => {
  return { id, status, startedAt: Date.now(), ...more }
}
const show = (...runs: RoutineRun[]) => {
  const times = { createdAt: 1, updatedAt: 1, enabled: true }
  const schedule = { kind: 'daily', time: '09:00' } as const
  const routine: Routine = { id: 'r', agentId: 'a', name: 'Утро', instruction: 'Проверь', schedule, runs, ...times }
  const agent = { id: 'a', canRunRoutines: true, engine: 'claude', access: 'full' } as const
  return renderPage(<RoutineRow routine={routine} agent={agent} onEdit={() => {}} />)
}

beforeEach(() => {
  fakeBridge({})
  useChatMetas.setState({ metas: [], loaded: true })
})

test('a run that still works is shown and can be reached, though a later one was left out for it', async () => {
  useChatMetas.setState({ metas: [agentChat('c', 'a', { status: 'needs_you' })] })
  const error = 'прошлый прогон ещё идёт'
  const page = await show(run('3', 'skipped', { error }), run('2', 'running', { chatId: 'c' }), run('1', 'done'))
  const facts = page.querySelector('.routine-facts')!
  expect(facts.textContent).toMatch(/ждёт вашего ответа.*открыть чат.*пропущен.*прошлый прогон ещё идёт/)
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Сейчас' }).disabled).toBe(true)
})

test('the last good report stays within reach, as long as its chat is there', async () => {
  useChatMetas.setState({ metas: [agentChat('good', 'a')] })
  await show(run('3', 'missed'), run('2', 'done', { chatId: 'good' }), run('1', 'stopped', { chatId: 'cut' }))
  const earlier = within(screen.getByText('Прошлые запуски: 2').parentElement!)
  expect(earlier.getAllByRole('listitem', { hidden: true }).map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/^готово.*открыть чат$/),
    expect.stringMatching(/^остановлен (?!.*открыть чат)/),
  ])
})

test('a pause that was refused is told, and the routine is shown as it still runs', async () => {
  const stored = { id: 'r', agentId: 'a', name: 'Утро', enabled: true } as Routine
  fakeBridge({
    routinesList: async () => [stored],
    routineSetEnabled: () => Promise.reject(new Error('диск полон')),
  })
  useRoutines.setState({ routines: [stored] })
  await renderPage(<i />)
  await act(async () => useRoutines.getState().setEnabled('r', false))
  expect(useRoutines.getState().routines).toEqual([stored])
  expect(screen.getByText('Рутина не изменена: диск полон')).toBeTruthy()
})

test('a routine that was paused while its form was open stays paused', async () => {
  const opened = { id: 'r', name: 'Утро', instruction: 'Проверь', enabled: true } as Routine
  const routineSave = vi.fn(async () => opened)
  fakeBridge({ routineSave })
  const agent = { id: 'a', canRunRoutines: true, engine: 'claude', access: 'full' } as const
  await renderPage(<RoutineEditor agent={agent} routine={opened} onDone={() => {}} />)
  useRoutines.setState({ routines: [{ ...opened, enabled: false }] })
  await press('Сохранить')
  expect(routineSave).toHaveBeenCalledWith(expect.objectContaining({ id: 'r', enabled: false }))
})

test.each([
  ['a part of the time that is deleted to be typed anew takes nothing else along', true, '14:30'],
  ['a time that is emptied is the usual one', false, '09:00'],
])('%s', async (_, badInput, time) => {
  const schedule = { kind: 'daily', time: '14:30' } as const
  const opened = { id: 'r', name: 'Утро', instruction: 'Проверь', enabled: true, schedule } as Routine
  const routineSave = vi.fn(async () => opened)
  fakeBridge({ routineSave })
  const agent = { id: 'a', canRunRoutines: true, engine: 'claude', access: 'full' } as const
  await renderPage(<RoutineEditor agent={agent} routine={opened} onDone={() => {}} />)
  Object.defineProperty(screen.getByLabelText('Время'), 'validity', { value: { badInput } })
  await fill('Время', '')
  await press('Сохранить')
  expect(routineSave).toHaveBeenCalledWith(expect.objectContaining({ schedule: { kind: 'daily', time } }))
})

test.each([
  ['claude', 'edits', /Перед командами и выходом в сеть/],
  ['claude', 'read', /Перед командами агент/],
  ['opencode', 'read', /Перед командами и выходом в сеть/],
  ['codex', 'edits', /нужны сеть или другие папки/],
  ['codex', 'read', undefined],
] as const)('the form says for what %s with the access "%s" would wait in vain', async (engine, access, told) => {
  await renderPage(
    <RoutineEditor agent={{ id: 'a', canRunRoutines: true, engine, access }} routine={undefined} onDone={() => {}} />,
  )
  expect(screen.queryByText(/доступ «Полный»/)?.textContent).toEqual(told && expect.stringMatching(told))
})
