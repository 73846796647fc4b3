import { mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ExecutionRequest } from '#shared/team/executor'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { ExecutionCoordinator, ExecutionRejectedError, type OperationHandler } from './coordinator.ts'
import { ExecutionStore } from './store.ts'

const folder = () => {
  const path = mkdtempSync(join(tmpdir(), 'operations-'))
  onTestFinished(() => removeFolder(path))
  return path
}

function openStore(directory = folder()) {
  const store = new ExecutionStore(directory)
  onTestFinished(() => store.close())
  return store
}

const request = (more: Partial<ExecutionRequest> = {}): ExecutionRequest => ({
  id: crypto.randomUUID(),
  scope: 'task:a',
  kind: 'work',
  input: {},
  ...more,
})

function coordinator(handler: Partial<OperationHandler>, store = openStore()) {
  const made = new ExecutionCoordinator(store, {
    work: { validate: async () => {}, execute: async () => {}, ...handler },
  })
  onTestFinished(() => made.close())
  const settled = async (given: ExecutionRequest) => {
    await made.accept(given)
    await made.drain()
    return store.get(given.id)
  }
  return { made, store, settled }
}

test('a command that is sent again gets the receipt of the first time, whatever has changed meanwhile', async () => {
  let runs = 0
  const { settled, made } = coordinator({
    async validate() {
      if (runs > 0) throw new Error('Состояние изменилось')
    },
    execute: async () => ({ run: ++runs }),
  })
  const given = request()
  expect(await settled(given)).toMatchObject({ state: 'complete', result: { run: 1 } })
  expect(await settled(given)).toMatchObject({ state: 'complete', result: { run: 1 } })
  expect(runs).toBe(1)
  await expect(made.accept({ ...given, input: { other: true } })).rejects.toThrow('ID операции уже использован')
  await expect(made.accept(request())).rejects.toThrow('Состояние изменилось')
  expect(made.store.list()).toHaveLength(1)
})

test.each([
  ['a refusal', () => Promise.reject(new ExecutionRejectedError('нет')), { state: 'rejected', message: 'нет' }, true],
  ['a failure', () => Promise.reject(new Error('сбой')), { state: 'unknown' }, false],
  ['a result that is too large', async () => 'я'.repeat(600_000), { state: 'unknown' }, false],
  ['a result that is no JSON', async () => 1n, { state: 'unknown' }, false],
])('after %s the target is free only if nothing can have happened', async (_name, execute, outcome, free) => {
  const { made, settled } = coordinator({ execute })
  expect(await settled(request())).toMatchObject(outcome)
  const next = made.accept(request())
  await (free ? expect(next).resolves.toBeDefined() : expect(next).rejects.toThrow('Сначала выполните сверку'))
  await expect(made.accept(request({ scope: 'control:task:a' }))).resolves.toBeDefined()
})

test('an operation that its executor did not survive is unknown until it is reconciled or reviewed', async () => {
  const directory = folder()
  const before = new ExecutionStore(directory)
  const [found, lost] = [request({ scope: 'task:found' }), request({ scope: 'task:lost' })]
  before.claim(found)
  before.claim(lost)
  expect(() => new ExecutionStore(directory)).toThrow('У этого исполнителя уже есть активный владелец')
  before.close()

  const { made, store } = coordinator(
    {
      reconcile: async ({ id }) => (id === found.id ? { state: 'complete', result: 1, message: 'Найдено' } : undefined),
    },
    openStore(directory),
  )
  const message = 'Исполнитель перезапущен. Исход требует сверки; автоматического повтора нет.'
  expect(store.get(lost.id)).toMatchObject({ state: 'unknown', message })
  expect(await made.reconcile(found.id)).toMatchObject({ state: 'complete', result: 1 })
  const { digest, state } = await made.reconcile(lost.id)
  expect(state).toBe('unknown')
  const refusal = 'Сверьте неизвестную операцию'
  await expect(made.review(lost.id, 'другая', true)).rejects.toThrow(refusal)
  await expect(made.review(lost.id, digest, false)).rejects.toThrow(refusal)
  await expect(made.review(found.id, store.get(found.id)!.digest, true)).rejects.toThrow(refusal)
  expect(await made.review(lost.id, digest, true)).toMatchObject({ state: 'reviewed' })
  await expect(made.accept(request({ scope: 'task:lost' }))).resolves.toBeDefined()
  expect(store.events().events.map(({ type }) => type)).toEqual([
    'operation.accepted',
    'operation.accepted',
    'operation.unknown',
    'operation.unknown',
    'operation.complete',
    'operation.reviewed',
    'operation.accepted',
  ])
})

test('a stop that its executor did not survive keeps nobody from the next one', () => {
  const directory = folder()
  const before = new ExecutionStore(directory)
  const stop = request({ scope: 'control:task:a', kind: 'task.stop' })
  before.claim(stop)
  before.close()
  const store = openStore(directory)
  expect(store.get(stop.id)?.state).toBe('complete')
  expect(store.claim({ ...stop, id: crypto.randomUUID() }).fresh).toBe(true)
})

test('an operation that holds up its target is listed first, however many have come since', async () => {
  const { store, settled, made } = coordinator({ execute: ({ input }) => Promise.reject(input) })
  const lost = request({ scope: 'task:lost' })
  await settled(lost)
  const later = request()
  store.claim(later)
  expect(store.list().map(({ id }) => id)).toEqual([lost.id, later.id])
  await made.review(lost.id, store.get(lost.id)!.digest, true)
  expect(store.list().map(({ id }) => id)).toEqual([later.id, lost.id])
})

test('a cancelled operation is told, and may still end as it likes', async () => {
  const { made, store } = coordinator({
    execute: (_request, { signal, emit }) =>
      new Promise((resolve) => {
        emit('step', { at: 1 })
        signal.addEventListener('abort', () => resolve('стоп'))
      }),
  })
  const { id } = await made.accept(request())
  await expect.poll(() => store.events().events.at(-1)).toMatchObject({ type: 'step', value: { at: 1 } })
  expect(() => made.cancel(id, false)).toThrow('Подтвердите остановку')
  expect(made.cancel(id, true)).toBe(true)
  await made.drain()
  expect(store.get(id)).toMatchObject({ state: 'complete', result: 'стоп' })
  expect(made.cancel(id, true)).toBe(false)
})

test('the log is read in pages, of which none is too large for a frame', () => {
  const store = openStore()
  expect(store.events()).toEqual({ events: [], cursor: 0, more: false })
  const text = 'x'.repeat(900_000)
  for (let i = 0; i < 4; i++) store.publish('runtime', 'chat.event', text)
  const first = store.events(0, 3)
  expect([first.events.length, first.cursor, first.more]).toEqual([2, 2, true])
  expect(store.events(first.cursor, 2)).toMatchObject({ cursor: 4, more: false })
  expect(store.cursor()).toBe(4)
  for (const [after, limit] of [
    [0, 0],
    [0, 501],
    [-1, 1],
    [0.5, 1],
  ]) {
    expect(() => store.events(after, limit)).toThrow('Некорректный курсор событий')
  }
  expect(() => store.publish('runtime', 'chat.event', text + text)).toThrow('JSON до 1 МБ')
})

test('of what streams have carried only the newest is kept, and of operations everything', async () => {
  const { store, settled } = coordinator({})
  await settled(request())
  for (let i = 0; i < 22_000; i++) store.publish('runtime', 'chat.event', i)
  const { events } = store.events(0, 3)
  expect(events.map(({ sequence }) => sequence)).toEqual([1, 2, 2001])
  expect(store.cursor()).toBe(22_002)
})

test('a damaged list of operations is kept, and the next executor begins another', () => {
  const directory = folder()
  const text = 'мусор '.repeat(1000)
  writeFileSync(join(directory, 'operations.sqlite'), text)
  const store = openStore(directory)
  expect(readFileSync(store.damaged ?? '', 'utf8')).toBe(text)
  expect(store.claim(request()).fresh).toBe(true)
  store.close()
  expect(openStore(directory).damaged).toBeUndefined()
})

test.each(['endpoint.json', 'operations.sqlite'])('a link in the place of %s is never written through', (name) => {
  const directory = folder()
  symlinkSync(join(folder(), 'foreign'), join(directory, name))
  expect(() => new ExecutionStore(directory)).toThrow('Файл исполнителя заменён ссылкой')
})
