// Connections to issue trackers, and what was done through them. Every external action leaves a receipt before it is
// sent; an action whose outcome is unknown is settled by reading, never by sending it again.

import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { objectOrEmpty, serialQueue, textOrEmpty } from '#shared/base'
import { damagedFile, isMissing, PRIVATE_FOLDER, writeJsonAtomic } from '#shared/platform'
import type {
  IntegrationConnection,
  IntegrationOperation,
  TrackerKind,
  TrackerPage,
} from '#shared/project/integrations'
import { isUuid } from '#shared/team/tasks'
import { NoEffectError } from './code-hosts.ts'
import { createVault, type SealedConnection, sameConnection, validateConnection } from './connections.ts'
import { createProviderClient } from './provider-client.ts'
import { digestOf, validatePull } from './pull-input.ts'
import { ProviderError } from './request.ts'

/** A request that a busy host has taken is in its lists long before. */
const ARRIVES_MS = 10 * 60_000
const KINDS: readonly unknown[] = ['issues', 'pulls', 'checks'] satisfies TrackerKind[]
/** Statuses with which the provider has certainly opened nothing. */
const REFUSALS = [400, 401, 403, 404, 409, 422, 429]

export interface IntegrationsDeps {
  directory: string
  keychain: Keychain
  client?: typeof createProviderClient
}

/** What became of a request that failed. */
function outcomeOf(error: unknown): Pick<IntegrationOperation, 'state' | 'message'> {
  if (error instanceof NoEffectError) return { state: 'rejected', message: error.message || 'PR/MR не создавался.' }
  const status = error instanceof ProviderError ? error.status : undefined
  if (!status || !REFUSALS.includes(status))
    return { state: 'unknown', message: 'Исход неизвестен. Автоповтора нет; выполните сверку.' }
  const message = {
    409: 'MR для этих веток уже существует (HTTP 409).',
    422: 'Провайдер отклонил запрос (HTTP 422). Чаще всего PR/MR этих веток уже открыт, между ними нет отличий, целевой ветки нет или в этом репозитории нельзя создавать черновики: тогда снимите «Draft».',
    429: 'Провайдер ограничил частоту запросов (HTTP 429). PR/MR не создавался; повторите позже.',
  }[status]
  return { state: 'rejected', message: message ?? `Провайдер отклонил запрос (HTTP ${status}).` }
}

/** The parsed file; nothing when it is missing or no JSON. Of one that is damaged a copy stays. */
async function readStored<T>(path: string, sound: (value: unknown) => value is T): Promise<T | undefined> {
  let text: string
  try {
    text = await readFile(path, 'utf8')
  } catch (error) {
    if (isMissing(error)) return
    throw error
  }
  try {
    const value: unknown = JSON.parse(text)
    if (sound(value)) return value
  } catch {}
  // Without a copy it stays: a receipt may be the only trace of what was sent.
  if (damagedFile(path)) await rm(path, { force: true })
}

const isConnections = (value: unknown): value is SealedConnection[] =>
  Array.isArray(value) &&
  value
    .map(objectOrEmpty)
    .every((entry) => isUuid(objectOrEmpty(entry.connection).id) && typeof entry.ciphertext === 'string')

export function createIntegrationsService({ directory, keychain, client = createProviderClient }: IntegrationsDeps) {
  const connectionsFile = join(directory, 'connections.json')
  const receipts = join(directory, 'operations')
  const vault = createVault(keychain)
  const writes = serialQueue()

  const connections = async () => (await readStored(connectionsFile, isConnections)) ?? []
  // No copy of a sealed token outlives its removal.
  const saveConnections = (entries: SealedConnection[]) => writeJsonAtomic(connectionsFile, entries, { backup: false })
  const saveReceipt = (receipt: IntegrationOperation) => writeJsonAtomic(join(receipts, `${receipt.id}.json`), receipt)

  async function clientOf(id: string) {
    const entry = (await connections()).find(({ connection }) => connection.id === id)
    if (!entry) throw new Error('Подключение не найдено')
    return client(entry.connection, vault.open(entry))
  }

  async function operations(): Promise<IntegrationOperation[]> {
    await mkdir(receipts, { recursive: true, mode: PRIVATE_FOLDER })
    const ids = (await readdir(receipts)).flatMap((name) => {
      const id = name.replace(/\.json$/, '')
      return name.endsWith('.json') && isUuid(id) ? [id] : []
    })
    const found = await Promise.all(
      ids.map((id) =>
        readStored(join(receipts, `${id}.json`), (value): value is IntegrationOperation => {
          const { id: own, input, digest } = objectOrEmpty(value)
          return own === id && !!input && !!digest
        }),
      ),
    )
    return found
      .filter((receipt) => receipt !== undefined)
      .map((receipt) => (receipt.state === 'pending' ? { ...receipt, state: 'unknown' as const } : receipt))
      .sort((a, b) => b.createdAt - a.createdAt)
  }

  return {
    operations,
    list: async (): Promise<IntegrationConnection[]> => (await connections()).map(({ connection }) => connection),

    async connect(input: unknown): Promise<IntegrationConnection> {
      const connection = validateConnection(input)
      const secret = textOrEmpty(objectOrEmpty(input).secret)
      const sealed = vault.seal(connection, secret)
      return writes.run(async () => {
        const known = await connections()
        const before = known.find((entry) => entry.connection.id === connection.id)
        if (before && !sameConnection(before.connection, connection))
          throw new Error('Создайте новое подключение для другого адреса или проекта')
        await client(connection, secret).probe()
        await saveConnections([...known.filter((entry) => entry !== before), sealed])
        return connection
      })
    },

    async remove(id: string, confirmed: boolean): Promise<void> {
      if (!confirmed) throw new Error('Подтвердите удаление локального ключа')
      await writes.run(async () =>
        saveConnections((await connections()).filter(({ connection }) => connection.id !== id)),
      )
    },

    async items(id: string, kind: unknown, cursor: unknown, ref: unknown): Promise<TrackerPage> {
      if (!KINDS.includes(kind)) throw new Error('Неизвестный список')
      return (await clientOf(id)).list(kind as TrackerKind, textOrEmpty(cursor) || undefined, textOrEmpty(ref))
    },

    async createPull(input: unknown): Promise<IntegrationOperation> {
      const request = validatePull(input)
      const digest = digestOf(request)
      return writes.run(async () => {
        const known = await operations()
        const before = known.find(({ id }) => id === request.id)
        if (before?.digest === digest) return before
        if (before) throw new Error('ID операции уже занят')
        const open = known.some(
          ({ state, input: { connectionId, head, base } }) =>
            state === 'unknown' &&
            connectionId === request.connectionId &&
            head === request.head &&
            base === request.base,
        )
        if (open) throw new Error('Сначала сверьте неизвестный результат предыдущей операции этой ветки')
        const provider = await clientOf(request.connectionId)
        const { id, connectionId } = request
        const receipt = { id, connectionId, digest, createdAt: Date.now(), state: 'pending' as const, input: request }
        await saveReceipt(receipt)
        const outcome = await provider.createPull(request).then(
          (item) => ({
            state: 'done' as const,
            item,
            message: 'PR/MR создан. Push, merge и deploy не выполнялись.',
          }),
          outcomeOf,
        )
        const settled = { ...receipt, ...outcome }
        await saveReceipt(settled)
        return settled
      })
    },

    reconcile: (id: string): Promise<IntegrationOperation> =>
      writes.run(async () => {
        const receipt = (await operations()).find((known) => known.id === id)
        if (!receipt) throw new Error('Операция не найдена')
        if (receipt.state !== 'unknown') return receipt
        const found = await (await clientOf(receipt.connectionId)).reconcile(receipt.input)
        const mayStillCome = Date.now() - receipt.createdAt < ARRIVES_MS
        const settled = { ...receipt, ...settlementOf(found ?? (mayStillCome ? undefined : 'other')) }
        await saveReceipt(settled)
        return settled
      }),
  }
}

function settlementOf(
  found: Awaited<ReturnType<ReturnType<typeof createProviderClient>['reconcile']>> | 'other',
): Pick<IntegrationOperation, 'state' | 'item' | 'message'> {
  if (found === 'absent')
    return {
      state: 'rejected',
      message:
        'Для этих веток у провайдера нет ни одного PR/MR: запрос не дошёл. Ветка разблокирована, можно создать заново.',
    }
  if (found === 'other')
    return {
      state: 'rejected',
      message:
        'Среди PR/MR этих веток нет того, что создавалось здесь: запрос не дошёл. Ветка разблокирована, можно создать заново.',
    }
  if (found)
    return {
      state: 'done',
      item: found,
      message: 'Результат подтверждён чтением провайдера; повторного POST не было.',
    }
  return {
    state: 'unknown',
    message:
      'Результат пока не найден. Это не доказывает отсутствие PR/MR. Проверьте кабинет провайдера; автоматического повтора нет. Сверка через десять минут даст ответ.',
  }
}
