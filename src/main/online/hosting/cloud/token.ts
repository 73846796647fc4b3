import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Keychain } from '#desktop'
import { NO_KEYCHAIN } from '#main/base/platform'
import type { AccountService } from '#main/online/account'
import { createOstrelRequest } from '#main/programs/network'
import { messageOf, objectOrEmpty, sharedRun, text, textOrEmpty } from '#shared/base'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'
import { CloudError } from '../errors.ts'

const DAY_MS = 86_400_000

interface CloudToken {
  token: string
  expiresAt: string
  /** The e-mail of the account that it was made for. */
  owner: string
}

export interface CloudTokenDeps {
  folder: string
  keychain: Keychain
  account: Pick<AccountService, 'getAccount' | 'readSession'>
  /** Where the account's access to the cloud is asked for. */
  passes: string
  prefix: string
}

/** The cloud's access token: one for all profiles, sealed on disk, made anew when it runs out. */
export function createCloudToken({ folder, keychain, account, passes, prefix }: CloudTokenDeps) {
  const path = join(folder, 'cloud-token.bin')
  let cached: CloudToken | null | undefined

  async function read(): Promise<CloudToken | null> {
    if (cached !== undefined) return cached
    try {
      const value = objectOrEmpty(JSON.parse(keychain.decrypt(await readFile(path)) ?? ''))
      const { token, expiresAt, owner } = value
      cached = textOrEmpty(token).startsWith(prefix)
        ? { token: text(token), expiresAt: text(expiresAt), owner: text(owner) }
        : null
    } catch {
      // It may be there, behind a key ring that is still closed.
      if (!keychain.available()) return null
      cached = null
    }
    return cached
  }

  async function write(token: CloudToken | null) {
    cached = token
    if (!token) return rm(path, { force: true })
    await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
    const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`
    await writeFile(temporary, keychain.encrypt(JSON.stringify(token)), { mode: PRIVATE_FILE })
    await rename(temporary, path)
  }

  const ownerNow = async () => (await account.getAccount()).email?.toLowerCase()

  const mint = sharedRun(async (): Promise<CloudToken> => {
    // Asked first: the cloud would make a token at each try, and none could be kept.
    if (!keychain.available()) throw new Error(NO_KEYCHAIN)
    const session = await account.readSession()
    const owner = text(session?.account.email).toLowerCase()
    const ask = createOstrelRequest({ address: passes, token: () => session?.token })
    const { token, expiresAt } = objectOrEmpty(await ask('desktop-token', { label: 'Приложение YeltoCode' }))
    if (!textOrEmpty(token).startsWith(prefix)) throw new CloudError('NO_TOKEN', 'Облако не выдало доступ')
    if ((await ownerNow()) !== owner) throw new Error('Аккаунт изменился. Повторите.')
    const made = { token: text(token), expiresAt: text(expiresAt), owner }
    await write(made)
    return made
  })

  /** What the account's service says about a refusal is known by its words alone. */
  function refusal(error: unknown): CloudError {
    if (error instanceof CloudError) return error
    const message = messageOf(error)
    if (/готовится к запуску|не настроена/i.test(message)) return new CloudError('PRELAUNCH', message, 409)
    return /войдите/i.test(message)
      ? new CloudError('SIGNED_OUT', message, 401)
      : new CloudError('UNAVAILABLE', message)
  }

  return {
    read,
    forget: () => write(null),
    /** Forgets a refused token. Another request may have had a new one made meanwhile, and that stays. */
    async refused(token: string): Promise<void> {
      if ((await read())?.token === token) await write(null)
    },
    async current(): Promise<string> {
      const owner = await ownerNow()
      if (!owner) throw new CloudError('SIGNED_OUT', 'Войдите в аккаунт YeltoCode, чтобы пользоваться хостингом', 401)
      const stored = await read()
      if (stored?.owner === owner && Date.parse(stored.expiresAt) - Date.now() > DAY_MS) return stored.token
      try {
        return (await mint()).token
      } catch (error) {
        throw refusal(error)
      }
    },
  }
}
