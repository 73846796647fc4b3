import { join } from 'node:path'
import { isRecord, objectOrEmpty, onlyObjects, serialQueue } from '#shared/base'
import { writeTextAtomic } from '#shared/platform'
import { type ExtensionStore, readJson } from '../packages/index.ts'
import { REVOKED } from './access.ts'

const MOST_CHARACTERS = 2_097_152
const OPERATION_CHARACTERS = 20_000
const OPERATIONS = 100
const OPERATION_ID = /^[\w-]{1,100}$/
const STATUSES: readonly unknown[] = ['pending', 'running', 'succeeded', 'failed', 'unknown']

/** Something that the extension started elsewhere, with further fields of its own. */
export interface ExtensionOperation {
  id: string
  title: string
  status: string
  updatedAt: string
}

/** The data of one extension. Values stay JSON texts, so that a change costs no more than the changed value. */
class Data {
  readonly values: Map<string, string>
  operations: ExtensionOperation[]
  private readonly writes = serialQueue()
  private waiting: Promise<void> | undefined
  private isClosed = false

  constructor(
    private readonly file: string,
    stored: unknown,
  ) {
    const { values, operations } = objectOrEmpty(stored)
    this.values = new Map(Object.entries(objectOrEmpty(values)).map(([key, value]) => [key, JSON.stringify(value)]))
    this.operations = onlyObjects(operations) as object[] as ExtensionOperation[]
  }

  /** Changes the values, unless they would become too many, and writes them. */
  change(change: (values: Map<string, string>) => unknown): Promise<void> {
    const next = new Map(this.values)
    change(next)
    if (this.text(next).length > MOST_CHARACTERS) throw new Error('Хранилище больше 2 МБ')
    this.values.clear()
    for (const [key, value] of next) this.values.set(key, value)
    return this.write()
  }

  /** One write stands for all changes that were made before it began. */
  write(): Promise<void> {
    if (this.isClosed) throw new Error(REVOKED)
    this.waiting ??= this.writes.run(() => {
      this.waiting = undefined
      return writeTextAtomic(this.file, this.text())
    })
    return this.waiting
  }

  close(): Promise<void> {
    this.isClosed = true
    return this.writes.settled()
  }

  private text(values: ReadonlyMap<string, string> = this.values): string {
    const members = [...values].map(([key, value]) => `${JSON.stringify(key)}:${value}`)
    return `{"values":{${members.join()}},"operations":${JSON.stringify(this.operations)}}`
  }
}

/** What extensions keep for themselves: values under keys, and a list of what they have started. */
export class ExtensionData {
  private readonly open = new Map<string, Promise<Data>>()

  constructor(private readonly store: Pick<ExtensionStore, 'dataDir'>) {}

  /** The value as JSON. */
  async get(id: string, key: string): Promise<string> {
    return (await this.of(id)).values.get(key) ?? 'null'
  }

  async set(id: string, key: string, value: unknown): Promise<void> {
    const data = await this.of(id)
    await data.change((values) => values.set(key, JSON.stringify(value) ?? 'null'))
  }

  async delete(id: string, key: string): Promise<void> {
    const data = await this.of(id)
    await data.change((values) => values.delete(key))
  }

  async operations(id: string): Promise<ExtensionOperation[]> {
    return (await this.of(id)).operations
  }

  async setOperation(id: string, operation: unknown): Promise<void> {
    if (!isOperation(operation)) throw new Error('Неверная операция')
    const data = await this.of(id)
    const others = data.operations.filter((other) => other.id !== operation.id)
    const updated = { ...operation, updatedAt: new Date().toISOString() }
    data.operations = [...others, updated].slice(-OPERATIONS)
    await data.write()
  }

  /** Waits for what is still being written. The files may be replaced afterwards. */
  async close(id: string): Promise<void> {
    const data = this.open.get(id)
    this.open.delete(id)
    await data?.then((opened) => opened.close()).catch(() => {}) // what could not be read is not written either
  }

  private of(id: string): Promise<Data> {
    const known = this.open.get(id)
    if (known) return known
    const file = join(this.store.dataDir(id), 'state.json')
    const opening = readJson(file, {}).then((stored) => new Data(file, stored))
    this.open.set(id, opening)
    opening.catch(() => this.open.delete(id))
    return opening
  }
}

function isOperation(value: unknown): value is ExtensionOperation {
  if (!isRecord(value) || JSON.stringify(value).length > OPERATION_CHARACTERS) return false
  const { id, title, status } = value
  return typeof id === 'string' && OPERATION_ID.test(id) && typeof title === 'string' && STATUSES.includes(status)
}
