import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { createEvents, type EventSource, isRecord, isText, isTextList } from '#shared/base'
import { damagedFile, writeJsonAtomicSync } from '#shared/platform'
import { NO_KEYCHAIN, openText, sealText } from './sealing.ts'

const FILE_VERSION = 1
const OWNER_ONLY = 0o600

const CONFLICT =
  'Хранилище повреждено, недоступно или уже содержит другой ключ с тем же именем. Автоподбор его не заменяет.'

/** Environment variables by name; one without a name or a value counts as absent. */
type Environment = Record<string, string>

interface Store {
  /** False in files of older versions: the values are then only base64. They are read, never written that way. */
  encrypted: boolean
  values: Map<string, string>
  /** The variables that each library item stored. */
  owners: Map<string, string[]>
}

/**
 * The keys that the user gave for library items, in `secrets.bin` of the profile data folder. Every Claude Code and
 * Codex process of the profile gets them as environment variables. `changed`: what they were started with holds no longer.
 * `added`: they lack a key, which only what is new to them needs.
 */
export interface KeyStore extends EventSource<KeyStoreEvents> {
  secretsPath(): string
  initSecrets(): void
  /** For installs: replaces what is stored. False when nothing could be written; fails without a keychain. */
  rememberSecrets(itemId: string, env: Environment): boolean
  /** Removes an item's variables, except those that another item needs too. */
  forgetSecrets(itemId: string): void
  storedSecretEnv(): Environment
  /** There are keys, and nobody can open them now. */
  isLocked(): boolean
  /** The names of the keys that an item has stored. */
  ownNames(itemId: string): readonly string[]
  /** Another item has stored a key under this name. */
  isOthers(itemId: string, name: string): boolean
  /** Fails when `rememberSecureSecrets` would. */
  checkSecureSecrets(env: Environment): void
  /** For automatic discovery: never replaces another value. */
  rememberSecureSecrets(itemId: string, env: Environment): void
}

interface KeyStoreEvents {
  changed: []
  added: []
}

const emptyStore = (): Store => ({ encrypted: false, values: new Map(), owners: new Map() })
const plainText = (value: string): string => Buffer.from(value, 'base64').toString('utf8')
/** Such as `mcp:io.github.user/server`. */
const nameOf = (itemId: string): string => itemId.replace(/^\w+:/, '')
/** The items that lack these keys. One that no item has stored stands for itself. */
function lackingFor({ owners }: Store, names: readonly string[]): string[] {
  const items = [...owners].filter(([, own]) => own.some((name) => names.includes(name)))
  const owned = new Set(items.flatMap(([, own]) => own))
  return [...items.map(([id]) => nameOf(id)), ...names.filter((name) => !owned.has(name))]
}

const filled = (env: Environment) => Object.entries(env).filter(([name, value]) => name && value)

const entriesOf = <T>(value: unknown, accepts: (item: unknown) => item is T): Map<string, T> =>
  new Map(Object.entries(isRecord(value) ? value : {}).filter((entry): entry is [string, T] => accepts(entry[1])))

function parseStore(text: string): Store {
  const file: unknown = JSON.parse(text)
  if (!isRecord(file)) throw new Error('secrets.bin holds no store')
  return {
    encrypted: file.encrypted === true,
    values: entriesOf(file.values, isText),
    owners: entriesOf(file.owners, isTextList),
  }
}

/** The strict read, for the writer that must lose nothing: fails when any part of the file is malformed. */
function parseStrictly(text: string): Store {
  const file: unknown = JSON.parse(text)
  const sound =
    isRecord(file) &&
    file.version === FILE_VERSION &&
    typeof file.encrypted === 'boolean' &&
    isRecord(file.values) &&
    isRecord(file.owners) &&
    Object.values(file.values).every(isText) &&
    Object.values(file.owners).every(isTextList)
  if (!sound) throw new Error('secrets.bin is malformed')
  return parseStore(text)
}

export function createKeyStore({ folder, keychain }: { folder: string; keychain: Keychain }): KeyStore {
  const path = join(folder, 'secrets.bin')
  const events = createEvents<KeyStoreEvents>('secrets')
  let known: Store | undefined
  let opened: Environment | undefined
  let warned = false
  let lossTold = false

  const open = (store: Store, value: string): string | undefined =>
    store.encrypted ? openText(keychain, value) : plainText(value)

  const readDisk = (parse: (text: string) => Store): Store =>
    existsSync(path) ? parse(readFileSync(path, 'utf8')) : emptyStore()

  /** Of a damaged file nothing is left, but it goes only once a copy is kept. */
  const parseOrKeep = (text: string): Store => {
    try {
      return parseStore(text)
    } catch (error) {
      if (!damagedFile(path)) throw error
      return emptyStore()
    }
  }

  const read = (): Store => {
    try {
      known ??= readDisk(parseOrKeep)
      return known
    } catch {
      return emptyStore() // agents start without library keys until the file can be read
    }
  }

  const write = (store: Store, event: keyof KeyStoreEvents) => {
    const { encrypted, values, owners } = store
    const file = {
      version: FILE_VERSION,
      encrypted,
      values: Object.fromEntries(values),
      owners: Object.fromEntries(owners),
    }
    writeJsonAtomicSync(path, file, { pretty: false, backup: false, mode: OWNER_ONLY })
    known = store
    opened = undefined
    events.emit(event)
  }

  /** The stored values with the new ones, all sealed. */
  const sealedValues = ({ encrypted, values }: Store, added: [string, string][]): Map<string, string> => {
    const sealed = new Map(values)
    if (!encrypted) for (const [name, value] of values) sealed.set(name, sealText(keychain, plainText(value)))
    for (const [name, value] of added) sealed.set(name, sealText(keychain, value))
    return sealed
  }

  const secureFile = (env: Environment): Store => {
    const wanted = filled(env)
    if (wanted.length === 0) return emptyStore()
    if (!keychain.available()) throw new Error(NO_KEYCHAIN)
    try {
      const store = readDisk(parseStrictly)
      const texts = new Map([...store.values].map(([name, value]) => [name, open(store, value)]))
      const safe =
        [...texts.values()].every((text) => text !== undefined) &&
        wanted.every(([name, value]) => !texts.has(name) || texts.get(name) === value)
      if (safe) return store
    } catch (error) {
      throw new Error(CONFLICT, { cause: error })
    }
    throw new Error(CONFLICT)
  }

  return {
    on: events.on,
    secretsPath: () => path,

    initSecrets() {
      read()
      if (warned || keychain.available()) return
      warned = true
      console.warn(`[secrets] ключница ОС недоступна: пока её нет, ключи библиотеки не сохраняются в ${path}`)
    },

    rememberSecrets(itemId, env) {
      const added = filled(env)
      if (added.length === 0) return true
      if (!keychain.available()) throw new Error(NO_KEYCHAIN)
      try {
        const store = readDisk(parseOrKeep)
        const owners = new Map(store.owners).set(
          itemId,
          added.map(([name]) => name),
        )
        const isOther = ([name, value]: [string, string]) => {
          const old = store.values.get(name)
          return old !== undefined && open(store, old) !== value
        }
        const event = added.some(isOther) ? 'changed' : 'added'
        write({ encrypted: true, values: sealedValues(store, added), owners }, event)
        return true
      } catch (error) {
        console.error('[secrets] не удалось сохранить ключи:', error)
        return false
      }
    },

    forgetSecrets(itemId) {
      const store = read()
      const names = store.owners.get(itemId)
      if (!names?.length) return
      const owners = new Map(store.owners)
      owners.delete(itemId)
      const needed = new Set([...owners.values()].flat())
      const values = new Map([...store.values].filter(([name]) => needed.has(name) || !names.includes(name)))
      try {
        write({ ...store, values, owners }, 'changed')
      } catch (error) {
        console.error('[secrets] не удалось удалить ключи:', error)
        return
      }
      if (values.size > 0 || owners.size > 0) return
      try {
        rmSync(path)
      } catch {
        // an empty store does no harm
      }
    },

    storedSecretEnv() {
      if (opened) return opened
      const store = read()
      const texts = [...store.values].map(([name, value]) => [name, open(store, value)] as const)
      const env = Object.fromEntries(texts.filter((entry): entry is [string, string] => entry[1] !== undefined))
      // A key ring that is still locked may open later, and a file that is held be free.
      if (!known || !keychain.available()) return env
      opened = env
      const lost = texts.flatMap(([name, text]) => (text === undefined ? name : []))
      // As on a new computer. They stay, since the old key ring may come back. Who replaces them one by one is told no more.
      if (lost.length > 0 && !lossTold) damagedFile(path, 'part', lackingFor(store, lost))
      lossTold ||= lost.length > 0
      return env
    },

    isLocked() {
      const { encrypted, values } = read()
      return encrypted && values.size > 0 && !keychain.available()
    },

    ownNames: (itemId) => read().owners.get(itemId) ?? [],

    isOthers: (itemId, name) => [...read().owners].some(([owner, names]) => owner !== itemId && names.includes(name)),

    checkSecureSecrets: (env) => void secureFile(env),

    rememberSecureSecrets(itemId, env) {
      const added = filled(env)
      if (added.length === 0) return
      const store = secureFile(env)
      const names = new Set([...(store.owners.get(itemId) ?? []), ...added.map(([name]) => name)])
      const owners = new Map(store.owners).set(itemId, [...names])
      write({ encrypted: true, values: sealedValues(store, added), owners }, 'added')
    },
  }
}
