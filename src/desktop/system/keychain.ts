import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { type Bus, connectBus, sessionBusPath } from '../protocol/dbus.ts'
import type { Keychain } from '../types.ts'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
/** First byte of everything sealed, so that another way of sealing can follow. */
const VERSION = 1

/** The user may have to type the password of the key ring first. */
const PROMPT_TIMEOUT_MS = 60_000

const SERVICE = 'org.freedesktop.secrets'
const ROOT = '/org/freedesktop/secrets'
/** One key for the user, not for a profile: sealed files are copied between profiles. */
const ATTRIBUTES = [
  ['application', 'yeltocode'],
  ['purpose', 'master-key'],
]
const NOTHING = '/'

/** Shows the service's own question and answers what came of it. */
async function settlePrompt(bus: Bus, prompt: string): Promise<unknown> {
  if (prompt === NOTHING) return
  const completed = new Promise<unknown>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('the key ring stayed locked')), PROMPT_TIMEOUT_MS)
    const rule = `type='signal',interface='org.freedesktop.Secret.Prompt',path='${prompt}'`
    bus
      .onSignal(rule, ({ path, name, values }) => {
        if (path !== prompt || name !== 'org.freedesktop.Secret.Prompt.Completed') return
        clearTimeout(timer)
        const [dismissed, result] = values
        if (dismissed) reject(new Error('the key ring stayed locked'))
        else resolve(result)
      })
      .catch(reject)
  })
  const method = 'org.freedesktop.Secret.Prompt.Prompt'
  const [result] = await Promise.all([
    completed,
    bus.call({ to: SERVICE, path: prompt, method, signature: 's', values: [''] }),
  ])
  return result
}

async function fetchMasterKey(bus: Bus): Promise<Buffer> {
  const service = (method: string, signature: string, values: unknown[]) =>
    bus.call({ to: SERVICE, path: ROOT, method: `org.freedesktop.Secret.Service.${method}`, signature, values })

  const [, session] = await service('OpenSession', 'sv', ['plain', ['s', '']])

  const unlock = async (objects: string[]) => {
    const [, prompt] = await service('Unlock', 'ao', [objects])
    await settlePrompt(bus, prompt as string)
  }
  /** Two profiles that started together may both have made a key: all take the oldest. */
  const findItem = async () => {
    const [open, locked] = (await service('SearchItems', 'a{ss}', [ATTRIBUTES])) as [string[], string[]]
    const byAge = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true })
    const [item] = [...open, ...locked].sort(byAge)
    if (item && locked.includes(item)) await unlock([item])
    return item
  }
  const read = async (item: string) => {
    const method = 'org.freedesktop.Secret.Item.GetSecret'
    const [secret] = await bus.call({ to: SERVICE, path: item, method, signature: 'o', values: [session] })
    return Buffer.from((secret as [string, Buffer, Buffer, string])[2])
  }
  const defaultCollection = async () => {
    const [collection] = (await service('ReadAlias', 's', ['default'])) as [string]
    if (collection !== NOTHING) return collection
    const label = [['org.freedesktop.Secret.Collection.Label', ['s', 'Default']]]
    const [created, prompt] = (await service('CreateCollection', 'a{sv}s', [label, 'default'])) as [string, string]
    return created === NOTHING ? ((await settlePrompt(bus, prompt)) as string) : created
  }

  const known = await findItem()
  if (known) return read(known)
  const collection = await defaultCollection()
  await unlock([collection])
  const properties = [
    ['org.freedesktop.Secret.Item.Label', ['s', 'YeltoCode']],
    ['org.freedesktop.Secret.Item.Attributes', ['a{ss}', ATTRIBUTES]],
  ]
  const secret = [session, Buffer.alloc(0), randomBytes(KEY_BYTES), 'application/octet-stream']
  const [created, prompt] = await bus.call({
    to: SERVICE,
    path: collection,
    method: 'org.freedesktop.Secret.Collection.CreateItem',
    signature: 'a{sv}(oayays)b',
    values: [properties, secret, false],
  })
  if (created === NOTHING) await settlePrompt(bus, prompt as string)
  const item = await findItem()
  if (!item) throw new Error('the key ring did not keep the key')
  return read(item)
}

export function createKeychain(masterKey: Buffer | undefined): Keychain {
  const key = () => {
    if (!masterKey) throw new Error('Защищённая ключница ОС недоступна')
    return masterKey
  }
  return {
    available: () => masterKey !== undefined,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', key(), nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), sealed])
    },
    decrypt(sealed) {
      const bytes = Buffer.from(sealed)
      if (bytes[0] !== VERSION) throw new Error('sealed in a way that is not known here')
      const content = 1 + NONCE_BYTES + TAG_BYTES
      const decipher = createDecipheriv('aes-256-gcm', key(), bytes.subarray(1, 1 + NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      })
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, content))
      return Buffer.concat([decipher.update(bytes.subarray(content)), decipher.final()]).toString('utf8')
    },
  }
}

/** Fetches the user's master key from the desktop's secret service; without one nothing can be sealed. */
export async function openKeychain(): Promise<Keychain> {
  let bus: Bus | undefined
  try {
    bus = await connectBus(sessionBusPath())
    const masterKey = await fetchMasterKey(bus)
    if (masterKey.length !== KEY_BYTES) throw new Error('the stored key is damaged')
    return createKeychain(masterKey)
  } catch (error) {
    console.error('[keychain]', (error as Error).message)
    return createKeychain(undefined)
  } finally {
    bus?.close()
  }
}
