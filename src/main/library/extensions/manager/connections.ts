import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { openText, sealText } from '#main/base/platform'
import { objectOrEmpty, oneOf, serialQueues, textOrEmpty } from '#shared/base'
import type { ExtensionConnection } from '#shared/library/items'
import { writeJsonAtomic } from '#shared/platform'
import { type ExtensionStore, readJson } from '../packages/index.ts'

export type KeyHeader = 'Authorization' | 'x-api-key'

interface StoredConnection {
  /** The one service that may get the key. */
  origin: string
  header: KeyHeader
  prefix: string
  sealed: string
}

/** A connection with its key in the clear. */
export type Credential = Omit<StoredConnection, 'sealed'> & { secret: string }

export type NewConnection = Pick<Credential, 'origin' | 'header' | 'secret'>

const NOT_OPENED = 'Ключ не расшифрован: ключница ОС закрыта или сменилась. Сохраните подключение заново.'

/** Answers a form that a page or an extension gave as the header, so that only two can come out. */
export const keyHeader = oneOf<KeyHeader, KeyHeader>(['Authorization', 'x-api-key'], 'Authorization')

function connectionIn(value: unknown): StoredConnection {
  const { origin, header, prefix, sealed } = objectOrEmpty(value)
  return {
    origin: textOrEmpty(origin),
    header: keyHeader(header),
    prefix: textOrEmpty(prefix),
    sealed: textOrEmpty(sealed),
  }
}

/** The keys of services that the user has given to extensions. None is ever written in the clear. */
export class Connections {
  /** By extension and connection: their keys live as long as this process, for want of a keychain. */
  private readonly temporary = new Map<string, Map<string, Credential>>()
  private readonly changes = serialQueues()

  constructor(
    private readonly store: Pick<ExtensionStore, 'dataDir'>,
    private readonly keychain: Keychain,
  ) {}

  async list(id: string): Promise<ExtensionConnection[]> {
    const stored = [...(await this.stored(id))].map(([key, { origin }]) => ({ id: key, origin, temporary: false }))
    const temporary = [...this.temporaryOf(id)].map(([key, { origin }]) => ({ id: key, origin, temporary: true }))
    return [...stored, ...temporary]
  }

  async credential(id: string, key: string): Promise<Credential> {
    const temporary = this.temporaryOf(id).get(key)
    if (temporary) return temporary
    const found = (await this.stored(id)).get(key)
    if (!found) throw new Error('Подключение не найдено')
    const { sealed, ...connection } = found
    const secret = openText(this.keychain, sealed)
    if (secret === undefined) throw new Error(NOT_OPENED)
    return { ...connection, secret }
  }

  async save(id: string, key: string, { origin, header, secret }: NewConnection): Promise<void> {
    const connection = { origin, header, prefix: header === 'Authorization' ? 'Bearer ' : '' }
    if (this.keychain.available()) {
      const sealed = sealText(this.keychain, secret)
      await this.change(id, (stored) => stored.set(key, { ...connection, sealed }))
      this.temporaryOf(id).delete(key)
    } else {
      this.temporary.set(id, this.temporaryOf(id).set(key, { ...connection, secret }))
    }
  }

  async remove(id: string, key: string): Promise<void> {
    this.temporaryOf(id).delete(key)
    await this.change(id, (stored) => stored.delete(key))
  }

  forgetTemporary(id: string): void {
    this.temporary.delete(id)
  }

  private temporaryOf(id: string): Map<string, Credential> {
    return this.temporary.get(id) ?? new Map()
  }

  private file = (id: string) => join(this.store.dataDir(id), 'credentials.json')

  private async stored(id: string): Promise<Map<string, StoredConnection>> {
    const entries = Object.entries(objectOrEmpty(await readJson(this.file(id), {})))
    return new Map(entries.map(([key, value]) => [key, connectionIn(value)]))
  }

  private change(id: string, change: (stored: Map<string, StoredConnection>) => unknown): Promise<void> {
    return this.changes.run(id, async () => {
      const stored = await this.stored(id)
      change(stored)
      await writeJsonAtomic(this.file(id), Object.fromEntries(stored), { backup: false })
    })
  }
}
