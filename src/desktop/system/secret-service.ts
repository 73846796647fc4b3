// The key ring of Linux desktops, reached over D-Bus.
import { type Bus, connectBus, SERVICE_START_MS, sessionBusPath } from '../protocol/dbus.ts'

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
    const rule = `type='signal',interface='org.freedesktop.Secret.Prompt',path='${prompt}'`
    bus
      .onSignal(rule, ({ path, name, values }) => {
        if (path !== prompt || name !== 'org.freedesktop.Secret.Prompt.Completed') return
        const [dismissed, result] = values
        if (dismissed) reject(new Error('the key ring stayed locked'))
        else resolve(result)
      })
      .catch(reject)
  })
  const method = 'org.freedesktop.Secret.Prompt.Prompt'
  const [result] = await Promise.all([
    completed, // however long the user takes to type a password: whoever waits has a limit of his own
    bus.call({ to: SERVICE, path: prompt, method, signature: 's', values: [''] }),
  ])
  return result
}

async function fetchKey(bus: Bus, newKey: Buffer): Promise<Buffer> {
  const service = (method: string, signature: string, values: unknown[], timeoutMs?: number) =>
    bus.call({
      to: SERVICE,
      path: ROOT,
      method: `org.freedesktop.Secret.Service.${method}`,
      signature,
      values,
      timeoutMs,
    })

  const [, session] = await service('OpenSession', 'sv', ['plain', ['s', '']], SERVICE_START_MS)

  const unlock = async (objects: string[]) => {
    const [, prompt] = await service('Unlock', 'ao', [objects])
    await settlePrompt(bus, prompt as string)
  }
  const createdAt = async (item: string) => {
    const method = 'org.freedesktop.DBus.Properties.Get'
    const values = ['org.freedesktop.Secret.Item', 'Created']
    const [created] = await bus.call({ to: SERVICE, path: item, method, signature: 'ss', values })
    return Number(created)
  }
  /** Two profiles that started together may both have made a key: all take the oldest. */
  const findItem = async () => {
    // KeePassXC answers when the user has typed the password that it asks for.
    const found = await service('SearchItems', 'a{ss}', [ATTRIBUTES], Number.POSITIVE_INFINITY)
    const [open, locked] = found as [string[], string[]]
    if (locked.length > 0) await unlock(locked)
    const items = [...open, ...locked]
    if (items.length < 2) return items[0]
    const dated = await Promise.all(items.map(async (item) => ({ item, created: await createdAt(item) })))
    // Made in the same second, they are told apart by their names, which some services number.
    const byName = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true })
    return dated.sort((a, b) => a.created - b.created || byName(a.item, b.item))[0]!.item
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
  // Not every service finds what is locked.
  const opened = await findItem()
  if (opened) return read(opened)
  const properties = [
    ['org.freedesktop.Secret.Item.Label', ['s', 'YeltoCode']],
    ['org.freedesktop.Secret.Item.Attributes', ['a{ss}', ATTRIBUTES]],
  ]
  const secret = [session, Buffer.alloc(0), newKey, 'application/octet-stream']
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

/** The user's master key. When there is none yet, `newKey` is stored as it. */
export async function keyFromSecretService(newKey: Buffer): Promise<Buffer> {
  const bus = await connectBus(sessionBusPath())
  try {
    return await fetchKey(bus, newKey)
  } finally {
    bus.close()
  }
}
